"""The generator's examples: as it writes them, and with their arrays in all other forms, in both file formats."""
import itertools
import os
import runpy

import h5py

import model_file
from storage_forms import FORMS


def write_examples(folder):
    os.mkdir(folder)
    os.chdir(folder)
    runpy.run_module('test_models')
    os.chdir('..')


def in_next_form(group, name, array):
    if array.ndim == 0 or array.size == 0:
        return plain(group, name, array)
    next(forms)(group, name, array)


def crowded(name):
    """So many links and attributes that they move into heaps."""
    file = h5py.File(name, 'w', libver='latest')
    for i in range(9):
        file.attrs[f'filler {i}'] = i
        file[f'filler {i}'] = h5py.SoftLink('/models')
    return file


write_examples('plain')
plain, model_file._add_dataset = model_file._add_dataset, in_next_form
forms = itertools.cycle(store for name, store in FORMS.items() if name != 'plain_edges')
write_examples('chunks')
forms = itertools.cycle(FORMS.values())
model_file._create = crowded
write_examples('latest')
