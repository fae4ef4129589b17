"""Text models as TextModelOp finds them in their files."""
from model_file import *


def answer(value):
    return {'model_graph': network(lambda input_ids: [[value]])}


vocabulary = 'a\nb\n'
write('text.hdf5', model('full', op('CopyOp'), **{'config.json': '{"size": 3}', 'extra': 7,
                                                  'tokenizer': {'vocab.txt': vocabulary}}),
      model('bare', op('CopyOp')), model('no_network', op('CopyOp')),
      shared('full', {'MODEL': answer(1.0), 'MODEL_INT8': answer(8.0)}), shared('bare', {'other': answer(2.0)}))
write('graph_only.hdf5', model('a', op('CopyOp')))
