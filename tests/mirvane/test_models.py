"""Models for the voice converter: graphs of every kind of operator, sound and broken."""
import h5py
from onnx import TensorProto, helper

from model_file import *
from network import Value

copy = op('CopyOp')
write('copy.hdf5', metadata(Version='1'), model('a', copy, out_fs=8000, lookahead=320), model('b', copy))
write('one.hdf5', model('only', copy))
write('no_models.hdf5', metadata(Version='1'))

# Metadata that is no JSON, and JSON that is no metadata.
write('bad_metadata.hdf5', model('a', copy), {'metadata': '{'})
write('list_metadata.hdf5', model('a', copy), {'metadata': '[]'})
write('deep_metadata.hdf5', model('a', copy), {'metadata': 1_000_000 * '['})

# Models that don't load.
write('broken.hdf5',
      model('no_rate', copy, in_fs=None),
      model('bad_mapping', copy, opNameParamMapping='{'),
      model('no_graph', None),
      model('no_type', {}),
      model('empty_type', op(NEVER_WRITTEN)),
      model('unknown_type', op('ConcatOp')),
      model('placeholder', op('DynamicOp')),
      model('input_stage', op('LeftPadZerosOp')),
      model('endless', op('DynamicSequentialOp', link('/models/endless/model'))),
      model('bad_dimension', op('DynamicConcatOp', copy, copy, dim=2)),
      model('dataset_in_sequence', op('DynamicSequentialOp', copy, more=1)))


def fetching(place, **where):
    """A network that adds a number from outside itself, named at one of the places where a tensor can be."""
    number = TensorProto(name='c', dims=[4], data_type=TensorProto.UINT8, data_location=TensorProto.EXTERNAL)
    for key, value in {**where, 'length': '4'}.items():
        number.external_data.add(key=key, value=value)
    x, y = (helper.make_tensor_value_info(name, TensorProto.FLOAT, None) for name in 'xy')
    c = helper.make_tensor_value_info('c', TensorProto.UINT8, None)
    constant = helper.make_node('Constant', [], ['c'], value=number)
    branch = helper.make_graph([constant], 'branch', [], [c])
    yes = helper.make_node('Constant', [], ['yes'], value=helper.make_tensor('', TensorProto.BOOL, [], [1]))
    nodes = {'weights': [], 'constant': [constant],
             'branch': [yes, helper.make_node('If', ['yes'], ['c'], then_branch=branch, else_branch=branch)]}[place]
    adding = [helper.make_node('Cast', ['c'], ['f'], to=TensorProto.FLOAT), helper.make_node('Add', ['x', 'f'], ['y'])]
    graph = helper.make_graph(nodes + adding, 'fetching', [x], [y], [] if nodes else [number])
    whole = helper.make_model(graph, ir_version=8, opset_imports=[helper.make_opsetid('', 17)])
    return op('OnnxRuntimeOp', model_graph=whole.SerializeToString())


secret = 20 * '../' + 'etc/passwd'
write('fetching.hdf5', *(model(place, fetching(place, location=secret)) for place in ('weights', 'constant', 'branch')),
      model('memory', fetching('weights', location='*/_ORT_MEM_ADDR_/*', offset='4096')))

# Sound graphs of every kind, and graphs whose results don't fit together. They are run with the block 1, 2, 3.
negative = onnx(lambda x: -x)
shorter = onnx(lambda x: x[:, 1:])
two_rows = op('DynamicConcatOp', copy, negative)

write('structure.hdf5',
      model('sequence', op('DynamicSequentialOp', copy, copy, onnx(lambda x: x + 1), *7 * [copy],
                           onnx(lambda x: 2 * x), copy)),
      model('sum', op('DynamicResidualOp', copy, onnx(lambda x: 10 * x))),
      model('product', op('DynamicMulOp', copy, onnx(lambda x: 10 * x))),
      model('rows', two_rows),
      model('columns', op('DynamicSequentialOp', two_rows, op('DynamicConcatOp', copy, copy, dim=1))),
      model('unequal_sum', op('DynamicResidualOp', copy, shorter)),
      model('unequal_rows', op('DynamicConcatOp', copy, shorter)),
      model('unequal_columns', op('DynamicConcatOp', copy, two_rows, dim=1)),
      model('empty_sequence', op('DynamicSequentialOp')))


def state(metadata=None, **shapes):
    """Adds a state that grows by one with each block."""
    metadata = metadata and {'state_init_value': metadata}
    return onnx(lambda x, h: {'y': x + h[:, :1], 'h_out': h + 1}, metadata=metadata, **shapes)


def openvino_op(function, total_trims=None, **shapes):
    return op('OpenVINORuntimeOp', total_trims=total_trims, **openvino(function, **shapes))


half = Value('float16', constant=np.float16([[0.5]]))
write('networks.hdf5',
      model('trimmed', onnx(lambda x, h: {'y': x + h, 'h_out': h + 1}, total_trims=5)),
      model('first_state', state('{"h": [[7], 8], "other": 1}', h=[1, 2])),
      model('first_state_of_another_size', state('{"h": [7, 8]}')),
      model('exchanged_states', onnx(lambda x, a, b: {'y': x + a, 'a_out': b, 'b_out': a},
                                     metadata={'state_init_value': '{"b": [7]}'})),
      model('constant_state', onnx(lambda x, h: {'y': x + h, 'h_out': [[7.0]]})),
      model('growing_state', onnx(lambda x, h: {'y': x + h, 'h_out': (h + 7).Concat(h, axis=1)}, h=[1, -1])),
      model('overflowing_state', onnx(lambda x, h: {'y': x + h, 'h_out': 1e38 * h},
                                      metadata={'state_init_value': '{"h": [7]}'})),
      model('short_input', onnx(lambda x: 2 * x, x=[1, 2])),
      model('failing', onnx(lambda x: x.Reshape([7]))),
      model('channels', onnx(lambda x: 2 * x, x=[-1, 1, -1])),
      model('rate_and_length', onnx(
          lambda x, sr, length: x + sr.Cast(to='float32') + length.Cast(to='float32'), length=int64(1)), out_fs=1000),
      model('integer_state', onnx(lambda x, h: {'y': x + h.Cast(to='float32'), 'h_out': h + 5}, h=int64(1))),
      model('batch', onnx(lambda x: x.Reshape([1, -1, 1]).Concat(x.Reshape([1, -1, 1]), axis=2))),
      model('one_dimension', onnx(lambda x: x.Reshape([-1]))),
      model('scalar', onnx(lambda x: x.ReduceSum(keepdims=0))),
      model('integers', onnx(lambda x: x.Cast(to='int64'))),
      model('shrinking_state', onnx(lambda x, h: {'y': x, 'h_out': h[:, :1]}, h=[1, 2])),
      model('no_float', onnx(lambda sr: sr.Cast(to='float32'))),
      model('huge_state', state(h=[1 << 20, 1 << 20])),
      model('no_network', op('OnnxRuntimeOp', model_graph='not a network')),
      model('bad_first_state', state('{"h": ["7"]}')),
      model('deep_first_state', state('{"h": ' + 1_000_000 * '[')),
      model('many_threads', onnx(lambda x: x, num_threads=1_000_000_000)))

write('openvino.hdf5',
      model('state', openvino_op(lambda input, h: {'output': input + h, 'h_out': h + 1}, total_trims=4,
                                 input=[1, 3], h=[1, 1])),
      model('any_length', openvino_op(lambda input: input * 2.0, input=[1, 0])),
      model('longer', openvino_op(lambda input: input + 0.5, input=[1, 4])),
      model('shorter', openvino_op(lambda input: input + 0.5, input=[1, 2])),
      model('one_dimension', openvino_op(lambda input: input + 0.5, input=[3])),
      model('half_state', openvino_op(lambda input, h: {'output': input + h, 'h_out': half}, input=[1, 3], h=[1, 1])),
      model('no_input', openvino_op(lambda x: x + 0.5, x=[1, 3])),
      model('late_embedding', openvino_op(lambda input, h, speaker_embedding: input + speaker_embedding,
                                          input=[1, 3], h=[1, 1], speaker_embedding=[1])),
      model('no_output', openvino_op(lambda input: {'result': input + 0.5}, input=[1, 3])),
      model('integer_state', openvino_op(lambda input, h: {'output': input + h, 'h_out': np.int64([[1]])},
                                         input=[1, 3], h=[1, 1])),
      model('no_xml', op('OpenVINORuntimeOp', model_graph='x', model_weights='x')))

write('shared.hdf5',
      model('openvino', op('SharedONNXModelOp', model_name='half', runtime_type='openvino')),
      model('onnx', op('SharedONNXModelOp', model_name='nested', runtime_type='OpenVINO')),
      model('nameless', op('SharedONNXModelOp')),
      model('unknown', op('SharedONNXModelOp', model_name='absent')),
      shared('half', openvino(lambda input: input + 0.5, input=[1, 3])),
      shared('nested', {'a': {'notes': 'no network'}, 'b': {'model_graph': network(lambda x: 2 * x)}}))

# Groups that remember the order in which they were filled: the notes come before the network.
h5py.get_config().track_order = True
write('ordered.hdf5', model('a', op('SharedONNXModelOp', model_name='n')),
      shared('n', {'notes': 'no network', 'a': {'model_graph': network(lambda x: 2 * x)}}))
h5py.get_config().track_order = False

# A gate at 8000 Hz: windows of 256 samples, each with the 32 before it.
write('gate.hdf5', model('a', op('SileroVadOp'), out_fs=8000), model('no_rate', op('SileroVadOp'), out_fs=0),
      shared('silero_vad', {'model_graph': network(lambda x: x[:, :1])}))
write('short_gate.hdf5', model('a', op('SileroVadOp', threshold=0.4), out_fs=8000), shared('silero_vad', {
    'model_graph': network(lambda x: x[:, 188:].ReduceMin(axes=[1]) - x[:, :188].ReduceMax(axes=[1]))}))

# Voices that differ in what they add to the sound.
added = onnx(lambda x, speaker_embedding: x + speaker_embedding[0:1])
pools = {'@is_speaker_enrolled': 1, 'enrollment_pool_male': [[0.25], [0.5]], 'male_speaker_ids': [1],
         'enrollment_pool_female': [[0.75]], 'female_speaker_ids': [0]}
write('voices.hdf5', model('Masculine', added), model('Feminine', added), pools)
write('no_voices.hdf5', model('a', added))
