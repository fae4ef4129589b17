"""Writes small model files for tests, benchmarks and the demo.

A test describes its models in a script beside it, the build runs the script, the test opens the files:

    # CMakeLists.txt                        talvo_models(mirvane_speech_test test_models.py)
    # speech_test.cpp                       #include "models/test_models.h"
                                            model->LoadUnifiedModel(TestModel("halved.hdf5"), "a");
    # test_models.py                        from model_file import *
                                            write('halved.hdf5', model('a', onnx(lambda x: 0.5 * x)))

A file is a tree, a dict of dicts, and write() takes any number of trees and merges them. A dict is a group,
a name that begins with "@" an attribute, anything else a dataset (as_array() says of which type). The
functions below build the usual trees. To copy from:

    # Two model keys with a graph that changes nothing, and a metadata document.
    write('copy.hdf5', metadata(Version='1'), model('a', op('CopyOp')), model('b', op('CopyOp')))

    # A folder of noise-cancellation models, named as the model catalogue wants them: one halves the sound, one
    # really suppresses noise.
    write('packaged/OB-NC1.9.ONNX.hdf5', model('snc_model', onnx(lambda x: 0.5 * x)),
          metadata(BufferSizeMilliSeconds=50, models={'snc_model': {}}))
    write('packaged/OB-NC1.10.ONNX.hdf5', *noise_suppressor(block_ms=50))  # from noise_suppressor.py

    # Recurrent state: the input h is fed back from the output h_out. See network.py for what a network can be.
    write('counter.hdf5', model('a', onnx(lambda x, h: {'y': x + h, 'h_out': h + 1}, total_trims=5)))

    # A graph of operators; children and datasets are arguments.
    write('stacked.hdf5', model('a', op('DynamicConcatOp', op('CopyOp'), onnx(lambda x: -x), dim=1)))

    # A network that is stored once per file and used by name, here on OpenVINO.
    write('shared.hdf5', model('a', op('SharedONNXModelOp', model_name='n', runtime_type='openvino')),
          shared('n', openvino(lambda input: input + 0.5, input=[1, 4])))

    # A gate that asks the file's voice-activity network about every window.
    write('gate.hdf5', model('a', op('SileroVadOp', threshold=0.3)),
          shared('silero_vad', {'model_graph': network(lambda x: x.Abs().ReduceMax(axes=[1]))}))

    # Voice activity: 1 for every 160 samples with a peak above 0.5.
    write('activity.hdf5', metadata(Version='1'), model('vad', onnx(
        lambda x: x.Abs().Reshape([1, -1, 160]).ReduceMax(axes=[2], keepdims=0) > 0.5)))

    # Speech to text with both decoders, and a normaliser in the same file that writes "a" as "1".
    write('speech.hdf5', model('en', op('CopyOp'), **decoders(['a'], {'a': 0})), normaliser('itn', {'a': '1'}))

    # Text models: network, vocabulary, configuration. One is sure that the call ends; one puts a full stop after
    # every "bye", the word with the id 4.
    vocabulary = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', 'bye']
    write('end.hdf5', text_model('eoc', lambda input_ids: [[0.98]], vocabulary))
    write('stops.hdf5', text_model(
        'pnc', lambda input_ids: input_ids.Reshape([1, -1, 1]).Equal(4).Cast(to='float32') * [-1.0, 1.0],
        vocabulary, config={'punct_label_ids': {'O': 0, '.': 1}}))

    # Personal data: a network that knows a few names, and rules for numbers and dates.
    write('names.hdf5', redaction())  # from redaction.py

    # Enrolled speakers: one embedding per row, and the rows that may be drawn.
    write('enrolled.hdf5', model('a', onnx(lambda x, speaker_embedding: x + speaker_embedding[0:1])),
          {'@is_speaker_enrolled': 1, 'enrollment_pool_male': [[0.25], [0.5]], 'male_speaker_ids': [0, 1]})

    # Broken on purpose. None leaves out what a function would write; a later tree replaces an earlier one.
    write('no_rate.hdf5', model('a', op('CopyOp'), in_fs=None))
    write('bad_metadata.hdf5', model('a', op('CopyOp')), {'metadata': '{'})
    write('matrix_rate.hdf5', model('a', op('CopyOp'), in_fs=[[16000]]))
    write('bad_network.hdf5', model('a', op('OnnxRuntimeOp', model_graph='not a network')))
    write('empty_type.hdf5', model('a', op(NEVER_WRITTEN)))
    write('endless.hdf5', model('a', op('DynamicSequentialOp', link('/models/a/model'))))
"""
import json
import zlib
from pathlib import Path

import h5py
import numpy as np

from network import int64, network, scan
from openvino import openvino

__all__ = ['NEVER_WRITTEN', 'decoders', 'int64', 'link', 'metadata', 'model', 'network', 'normaliser', 'np', 'onnx',
           'op', 'openvino', 'scan', 'shared', 'text_model', 'write']

# The value of a text attribute that was created and then forgotten.
NEVER_WRITTEN = object()

# A name for an object elsewhere in the file, given by its path.
link = h5py.SoftLink


def write(name, *trees):
    """Writes the merged trees as the model file `name`, a path from the current folder."""
    Path(name).parent.mkdir(parents=True, exist_ok=True)
    with _create(name) as file:
        _fill(file, _merged(*trees))


def metadata(**entries):
    """The JSON document that describes the file."""
    return {'metadata': json.dumps(entries)}


def model(key, graph, in_fs=16000, **datasets):
    """One model of the file: its operator graph and the datasets beside it."""
    return {'models': {key: {'model': graph, 'in_fs': in_fs, **datasets}}}


def op(kind, *children, **datasets):
    """An operator. Its children are named as its type wants them."""
    pair = kind in ('DynamicResidualOp', 'DynamicMulOp')
    names = ('primary', 'residual') if pair else map(str, range(len(children)))
    return {'@op': kind, **dict(zip(names, children)), **datasets}


def onnx(function, total_trims=None, num_threads=None, **network_arguments):
    """An operator that runs a network of its own."""
    return op('OnnxRuntimeOp', model_graph=network(function, **network_arguments), total_trims=total_trims,
              num_threads=num_threads)


def shared(name, datasets):
    """A network of the whole file. `datasets` is {'model_graph': network(...)}, or what openvino() gives."""
    return {'onnx_models': {name: datasets}}


def text_model(key, function, vocabulary=None, config=None, **datasets):
    """A model that works on words: a network over input_ids and attention_mask, its vocabulary, its settings."""
    if vocabulary is not None:
        datasets['tokenizer'] = {'vocab.txt': _lines(vocabulary)}
    if config is not None:
        datasets['config.json'] = json.dumps(config)
    return _merged(model(key, op('CopyOp'), **datasets), shared(key, {'MODEL': {'model_graph': network(function)}}))


def decoders(tokens, words=None, **search):
    """What turns a speech network's classes into text: one token per class but the last, the blank.

    With `words`, the natural logarithm of each word's probability, there is a beam search too; `search` sets
    its alpha, beta, cutoff_prob, beam_size and cutoff_top_n.
    """
    datasets = {'tokenizer.model': _lines(tokens)}
    if words is not None:
        datasets['beam_search'] = {'lm.binary': _table(words), **{'@' + name: value for name, value in search.items()}}
    return datasets


def normaliser(key, phrases):
    """Grammars that replace spoken phrases by written ones."""
    config = {name + '.ascii_proto': name for name in ('sparrowhawk_configuration', 'tokenizer', 'verbalizer')}
    grammars = {'tokenize_and_classify.far': _table(phrases), 'verbalize.far': 'verbalize'}
    return model(key, op('CopyOp'), config=config, fst=grammars)


def as_array(value):
    """The dataset that a value becomes.

    A text or bytes: its bytes. A whole number: int64; a list of them: int32. Other numbers: float32. What NumPy
    has given a type already keeps it.
    """
    if isinstance(value, str):
        value = value.encode()
    if isinstance(value, bytes):
        return np.frombuffer(value, np.uint8)
    array = np.asarray(value)
    if isinstance(value, (np.ndarray, np.generic)):
        return array
    kinds = {'f': np.float32, 'i': np.int32 if array.ndim else np.int64}
    return array.astype(kinds.get(array.dtype.kind, array.dtype))


def _lines(texts):
    return ''.join(text + '\n' for text in texts)


def _table(pairs):
    return _lines(f'{left}\t{right}' for left, right in pairs.items())


def _merged(*trees):
    result = {}
    for tree in trees:
        for name, value in tree.items():
            both = isinstance(value, dict) and isinstance(result.get(name), dict)
            result[name] = _merged(result[name], value) if both else value
    return result


def _create(name):
    """tests/fuzz replaces this and _add_dataset() to get the same files in other forms."""
    return h5py.File(name, 'w')


def _fill(group, tree):
    for name, value in tree.items():
        if value is None:
            continue
        if name.startswith('@'):
            _add_attribute(group, name[1:], value)
        elif isinstance(value, dict):
            _fill(group.create_group(name), value)
        elif isinstance(value, h5py.SoftLink):
            group[name] = value
        else:
            _add_dataset(group, name, as_array(value))


def _add_dataset(group, name, array):
    group.create_dataset(name, data=array, compression='gzip' if _shrinks(array) else None)


def _shrinks(array):
    """Networks hardly get smaller, and unpacking one takes longer than everything else about loading it."""
    return array.ndim > 0 and len(zlib.compress(array.tobytes(), 1)) < array.nbytes / 2


def _add_attribute(group, name, value):
    """A text gets a variable length, bytes a fixed one."""
    if value is NEVER_WRITTEN:
        h5py.h5a.create(group.id, name.encode(), h5py.h5t.py_create(h5py.string_dtype(), logical=True),
                        h5py.h5s.create(h5py.h5s.SCALAR))
    else:
        group.attrs[name] = np.bytes_(value) if isinstance(value, bytes) else value
