from model_file import *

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
