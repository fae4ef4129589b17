"""Values of every kind that the readers meet, sound and broken."""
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
