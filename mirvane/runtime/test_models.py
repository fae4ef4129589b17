"""Values of every kind that the readers meet, sound and broken."""
import ctypes
import os
import zlib
from pathlib import Path

import h5py

from model_file import NEVER_WRITTEN, metadata, np, write
from storage_forms import FORMS

write('values.hdf5', metadata(Version='1'), {
    'whole': 16000,
    'real': np.float64(0.25),
    'true': True,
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
with h5py.File('long_metadata.hdf5', 'w') as file:
    file['ballast'] = np.zeros(1 << 17, 'u1')  # or the file's own size would tell
    file.create_dataset('metadata', (1 << 26,), 'u1')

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
    if file.libver[0] != 'earliest':
        file.attrs['too large for a block of the heap'] = np.arange(2000)
    for name, store in FORMS.items():
        if name == 'plain_edges' and file.libver[0] in ('earliest', 'v108'):
            continue
        store(file.require_group('bytes'), name, np.frombuffer(b'sound' * 50, np.uint8))
        store(file.require_group('matrices'), name, np.arange(26 * 25, dtype='f4').reshape(26, 25))
    file.create_dataset('never_written', (3,), 'u1', compression='gzip')
    file['soft'], file['hard'], file['large/up'] = h5py.SoftLink('/large'), large, file['/']


os.mkdir('sound')
for version, start in ('earliest', 0), ('v108', 512), ('latest', 0):
    with h5py.File(f'sound/{version}.hdf5', 'w', libver=version, userblock_size=start) as file:
        everything(file)
with h5py.File('sound/ordered.hdf5', 'w', libver='latest', track_order=True, fs_strategy='page',
               fs_persist=True) as file:
    everything(file)
for address, length in (4, 4), (4, 8), (8, 4):
    creation = h5py.h5p.create(h5py.h5p.FILE_CREATE)
    creation.set_sizes(address, length)
    with h5py.File(h5py.h5f.create(f'sound/widths_{address}_{length}.hdf5'.encode(), fcpl=creation)) as file:
        everything(file)
# Indexes with all their levels: pages in both arrays, a deep tree, a heap with rows in its rows.
with h5py.File('sound/large.hdf5', 'w', libver='latest') as file:
    everything(file)
    file.create_dataset('fixed', data=np.ones(2500, 'u1'), chunks=(1,))
    file.create_dataset('growing', (300_000,), 'u1', chunks=(1,), maxshape=(None,))[::9000] = 1
    for i in range(3000):
        file[f'large/{i:0200}'] = file['text']

# Files with the kinds of damage on which HDF5 hangs, crashes, reads past its buffers or takes gigabytes.

SUMMED = b'OHDR', b'FRHP', b'BTHD', b'BTLF', b'FAHD', b'EAHD'


def checksum(data):
    number = ctypes.CDLL(h5py.h5p.__file__).H5_checksum_metadata(data, ctypes.c_size_t(len(data)), 0)
    return number.to_bytes(4, 'little', signed=True)


def write_table(name, **form):
    """Returns the file's "text"."""
    write(name, {'@a': 'attributes', '@b': 'that take', '@c': 'more room', '@d': 'than there is'})
    file = h5py.File(name, 'a')
    file.create_dataset('table', data=np.ones((4, 4)), chunks=(2, 2))
    return file.create_dataset('text', **form)


def damage(name, *changes):
    """Each change is a place in the file, a number and its size there. Checksums are made to fit."""
    file = bytearray(whole)
    for place, number, size in changes:
        file[place:place + size] = number.to_bytes(size, 'little')
        start = max(whole.rfind(signature, 0, place) for signature in SUMMED)
        if start >= 0:
            end = next(end for end in range(place, len(whole)) if whole[end:end + 4] == checksum(whole[start:end]))
            file[end:end + 4] = checksum(bytes(file[start:end]))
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
damage('members_nowhere', (tree + 32, (1 << 64) - 1, 8))
damage('root_at_the_end', (64, len(whole) - 1, 8))
damage('text_of_one_byte', (whole.index(b'\x19\x01\x01\0\x10') + 4, 1, 4))
damage('exponent_of_one_bit', (whole.index(b'\x34\x0b\0\x34') + 1, 1, 1))
damage('message_marked_unasked', (number_at(more_messages) + 4, 0x20, 1))
damage('messages_of_one_byte', (more_messages + 8, 1, 8))
damage('chunks_without_extents', (whole.index(b'\x03\x02\x02') + 2, 0, 1))

# The same for the latest format.

with h5py.File('whole.hdf5', 'w', libver='latest') as file:
    file.create_dataset('table', data=np.ones((40, 40)), chunks=(2, 2))
    file.create_dataset('text', data=np.zeros(90, np.uint8), chunks=(9,), maxshape=(None,))
    for i in range(9):
        file[f'link {i}'] = file['text']
    file['table'].attrs['late'] = np.bytes_(b'in a continuation'.ljust(500))
    file['text'].attrs['huge'] = np.zeros(9000)
whole = Path('whole.hdf5').read_bytes()
heap, tree, leaf, fixed, growing = map(whole.index, (b'FRHP', b'BTHD', b'BTLF', b'FAHD', b'EAHD'))

damage('heap_without_width', (heap + 110, 0, 2))
damage('heap_smaller_than_its_blocks', (heap + 128, 10, 2))
damage('tree_of_no_huge_objects', (whole.index(b'FRHP', heap + 1) + 86, 0, 8))
damage('records_without_size', (tree + 10, 0, 2))
damage('nodes_of_gigabytes', (tree + 6, (1 << 32) - 1, 4))
damage('more_records_than_room', (tree + 24, 60000, 2))
damage('links_cut_short', *((leaf + 15 + 11 * i, 3, 2) for i in range(11)))
damage('array_shorter_than_its_dataset', (fixed + 6, 0, 1), (fixed + 8, 1, 8))
damage('runs_without_length', (growing + 7, 1, 1), (growing + 9, 0, 1))
Path('damaged/wrong_checksum.hdf5').write_bytes(whole.replace(b'in a continuation', b'IN A CONTINUATION'))

# Files whose structure is sound, but not what their chunks hold.

packed = {'dtype': 'u1', 'compression': 'gzip'}
text = write_table('damaged_data/short_chunk.hdf5', shape=(60000,), chunks=(60000,), **packed)
text.id.write_direct_chunk((0,), zlib.compress(b'short'))
text.file.close()
text = write_table('damaged_data/many_chunks.hdf5', shape=(500_000,), chunks=(1,), dtype='u1')
text[0] = 1
text.file.close()
text = write_table('damaged_data/large_chunk.hdf5', shape=(1 << 31,), chunks=(1 << 30,), maxshape=(None,), **packed)
text.id.write_direct_chunk((1 << 30,), zlib.compress(b'far away'))
text.resize((10,))
text.file.close()
text = write_table('damaged_data/short_shuffled_chunk.hdf5', shape=(60000,), chunks=(60000,), dtype='u4', shuffle=True,
                   compression='gzip')
text.id.write_direct_chunk((0,), zlib.compress(b'short' * 4).ljust(240000, b'\0'))
text.file.close()
for name, form, start in ('szip', {'compression': 'szip'}, b'\1'), ('offsets', {'scaleoffset': 0}, b'\7'):
    text = write_table(f'damaged_data/short_{name}.hdf5', shape=(60000,), chunks=(60000,), dtype='u1', **form)
    text.id.write_direct_chunk((0,), start + bytes(30))
    text.file.close()
