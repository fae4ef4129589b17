"""The ways in which HDF5 can keep an array, for tests of what reads model files.

    for name, store in FORMS.items():
        store(group, name, array)

Which index of chunks a form gets in the latest file format stands beside it; older formats have one for all.
"""
import ctypes

import h5py
from h5py import h5d, h5p, h5s, h5t, h5z


def _with(pieces=None, grows=0, **options):
    """Each extent is cut into about so many `pieces`; the first `grows` extents have no limit."""
    def store(group, name, array):
        chunks = pieces and tuple(max(extent // pieces, 1) for extent in array.shape)
        limits = ((None,) * grows + array.shape[grows:])[:array.ndim] if grows else None
        return group.create_dataset(name, data=array, chunks=chunks, maxshape=limits, **options)
    return store


def _by_hand(prepare):
    """For what h5py has no argument for: `prepare` changes the creation properties and the stored type."""
    def store(group, name, array):
        creation, stored = h5p.create(h5p.DATASET_CREATE), h5t.py_create(array.dtype).copy()
        creation.set_chunk(tuple(extent // 3 + 1 for extent in array.shape))
        prepare(creation, stored, array)
        dataset = h5d.create(group.id, name.encode(), stored, h5s.create_simple(array.shape), creation)
        dataset.write(h5s.ALL, h5s.ALL, array)
    return store


def _at_once(creation, stored, array):
    creation.set_alloc_time(h5d.ALLOC_TIME_EARLY)


def _fewer_bits(creation, stored, array):
    if array.dtype.kind == 'u':
        stored.set_precision(max(int(array.max()).bit_length(), 1))
    creation.set_filter(h5z.FILTER_NBIT)


def _shuffled_with_all_bits(creation, stored, array):
    creation.set_shuffle()
    creation.set_filter(h5z.FILTER_NBIT)


def _plain_edges(creation, stored, array):
    creation.set_deflate(1)
    ctypes.CDLL(h5p.__file__).H5Pset_chunk_opts(ctypes.c_int64(creation.id), 2)


def _szip(group, name, array):
    options = {'compression': 'szip', 'compression_opts': ('nn', 4)} if array.size >= 32 else {}
    return _with(2, shuffle=True, **options)(group, name, array)


def _offsets(group, name, array):
    digits = 4 if array.dtype.kind == 'f' else 0
    return _with(2, scaleoffset=digits, shuffle=True, compression='gzip')(group, name, array)


FORMS = {
    'whole': _with(),
    'single': _with(1),                                                      # none
    'single_packed': _with(1, compression='gzip'),
    'at_once': _by_hand(_at_once),
    'fixed': _with(4),                                                       # a fixed array
    'fixed_packed': _with(4, compression='gzip', shuffle=True, fletcher32=True),
    'growing': _with(40, grows=1),                                           # an array that grows
    'growing_packed': _with(4, grows=1, compression='gzip'),
    'growing_twice': _with(12, grows=2),                                     # a tree, from two dimensions on
    'growing_twice_packed': _with(3, grows=2, compression='gzip'),
    'plain_edges': _by_hand(_plain_edges),
    'fewer_bits': _by_hand(_fewer_bits),
    'shuffled_with_all_bits': _by_hand(_shuffled_with_all_bits),
    'szip': _szip,
    'offsets': _offsets,
}
