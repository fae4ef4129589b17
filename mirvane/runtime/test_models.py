"""Values of every kind that the readers meet, sound and broken."""
import os
import zlib
from pathlib import Path

import h5py

from model_file import NEVER_WRITTEN, metadata, np, write

write('values.hdf5', metadata(Version='1'), {
    'whole': 16000,
    'real': np.float64(0.25),
    'text': 'a\0b',
    'empty': '',
    'floats': [1.5, 2.5],
    'ints': [3, 4],
    'matrix': [[1.0, 2.0], [3.0, 4.0]],
    'empty_rows': np.zeros((3, 0), np.float32),
    'byte_matrix': np.zeros((2, 2), np.uint8),
    'stages': np.array([['a', 'full'], ['b', '']], 'S4'),
    'three_columns': np.array([['a', 'b', 'c']], 'S1'),
    '@text': 'variable',
    '@fixed': b'fixed',
    '@never_written': NEVER_WRITTEN,
    '@number': 1,
    '@texts': ['two', 'texts'],
})
write('plain.hdf5', {'whole': 1})

# Sizes that no memory holds. Nothing of these datasets was ever stored.

with h5py.File('huge.hdf5', 'w') as file:
    file.create_dataset('text', (1 << 50,), 'u1', chunks=(1 << 20,))
    file.create_dataset('matrix', (1 << 32, 1 << 32), 'f4', chunks=(1, 1 << 20))
    file.create_dataset('rows', (1 << 40, 0), 'f4', chunks=(1 << 10, 1), maxshape=(None, None))

# Sound files of the forms that h5py gives them.


def everything(file):
    file.create_dataset('text', data=np.frombuffer(b'sound', np.uint8), chunks=(2,), compression='gzip')
    file.create_dataset('table', data=np.ones((7, 5)), chunks=(2, 3), maxshape=(None, None), fillvalue=3)
    file.create_dataset('packed', data=np.arange(5000), chunks=(300,), compression='gzip', shuffle=True, fletcher32=True)
    file.create_dataset('record', (3,), [('a', 'i2'), ('b', 'f8', (2, 3)), ('c', 'S3'), ('d', h5py.string_dtype())])
    file.create_dataset('choice', (3,), h5py.enum_dtype({'no': 0, 'yes': 1}))
    file['type'] = np.dtype('>f4')
    file.create_dataset('typed', data=[1.0, 2.0], dtype=file['type'])
    compact = h5py.h5p.create(h5py.h5p.DATASET_CREATE)
    compact.set_layout(h5py.h5d.COMPACT)
    h5py.h5d.create(file.id, b'compact', h5py.h5t.NATIVE_INT32, h5py.h5s.create_simple((20,)), compact)
    large = file.create_group('large')
    for i in range(300):
        large[f'member {i}'] = file['text']
    for i in range(50):
        file.attrs[f'attribute {i}'] = 'text' if i % 2 else i
        del large[f'member {3 * i}']
    file['soft'], file['hard'], file['large/up'] = h5py.SoftLink('/large'), large, file['/']


os.mkdir('sound')
for version, start in ('earliest', 0), ('v108', 512), ('latest', 0):
    with h5py.File(f'sound/{version}.hdf5', 'w', libver=version, userblock_size=start) as file:
        everything(file)

# Files that HDF5 itself doesn't survive: it hangs, crashes, reads past its buffers or takes gigabytes.


def write_table(name, **form):
    """Returns the file's "text"."""
    write(name, {'@a': 'attributes', '@b': 'that take', '@c': 'more room', '@d': 'than there is'})
    file = h5py.File(name, 'a')
    file.create_dataset('table', data=np.ones((4, 4)), chunks=(2, 2))
    return file.create_dataset('text', **form)


def damage(name, *changes):
    """Each change is a place in the file, a number and its size there."""
    file = bytearray(whole)
    for place, number, size in changes:
        file[place:place + size] = number.to_bytes(size, 'little')
    Path(f'damaged/{name}.hdf5').write_bytes(file)


def number_at(place):
    return int.from_bytes(whole[place:place + 8], 'little')


os.mkdir('damaged')
write_table('whole.hdf5', data=np.zeros(9, np.uint8), chunks=(9,)).file.close()
whole = Path('whole.hdf5').read_bytes()
tree, heap = whole.index(b'TREE'), whole.index(b'HEAP')
gap = number_at(heap + 16)
more_messages = whole.index(b'\x10\0\x10\0\0\0\0\0') + 8
chunks = whole.index(b'\x03\x02\x03')

damage('gap_after_itself', (number_at(heap + 24) + gap, gap, 8))
damage('tree_below_itself', (tree + 5, 1, 1), (tree + 32, tree, 8))
damage('tree_of_another', (chunks + 3, tree, 8))
damage('messages_of_one_byte', (more_messages + 8, 1, 8))
damage('chunks_without_extents', (whole.index(b'\x03\x02\x02') + 2, 0, 1))

packed = {'dtype': 'u1', 'compression': 'gzip'}
text = write_table('damaged/short_chunk.hdf5', shape=(60000,), chunks=(60000,), **packed)
text.id.write_direct_chunk((0,), zlib.compress(b'short'))
text.file.close()
text = write_table('damaged/many_chunks.hdf5', shape=(500_000,), chunks=(1,), dtype='u1')
text[0] = 1
text.file.close()
text = write_table('damaged/large_chunk.hdf5', shape=(1 << 31,), chunks=(1 << 30,), maxshape=(None,), **packed)
text.id.write_direct_chunk((1 << 30,), zlib.compress(b'far away'))
text.resize((10,))
text.file.close()
