"""Models for the text stages: number formatting and punctuation."""
from model_file import *

phrases = {'one': '1', 'twenty one': '21'}
optional = {'postprocessor.ascii_proto': 'p'}, {'post_process.far': 'p'}
write('itn.hdf5',
      normaliser('all', phrases), model('all', op('CopyOp'), config=optional[0], fst=optional[1]),
      normaliser('no_verbalizer', phrases), model('no_verbalizer', op('CopyOp'), fst={'verbalize.far': None}),
      normaliser('bad_rules', phrases), model('bad_rules', op('CopyOp'), fst={'tokenize_and_classify.far': 'no table'}))

# A full stop after every "bye", a capital for every "hello"; and a network that answers for one position too many.
vocabulary = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', 'bye', 'hello']
config = {'punct_label_ids': {'O': 0, '.': 1}, 'capit_label_ids': {'O': 0, 'U': 1}}


def is_word(input_ids, word):
    return input_ids.Reshape([1, -1, 1]).Equal(vocabulary.index(word)).Cast(to='float32') * [-1.0, 1.0]


write('pnc.hdf5',
      text_model('both', lambda input_ids: {'stop': is_word(input_ids, 'bye'), 'capital': is_word(input_ids, 'hello')},
                 vocabulary, config),
      text_model('longer', lambda input_ids: is_word(input_ids.Concat([[0]], axis=1), 'bye'), vocabulary, config),
      text_model('bad_config', lambda input_ids: is_word(input_ids, 'bye'), vocabulary, {'do_lower_case': 1}),
      text_model('bad_length', lambda input_ids: is_word(input_ids, 'bye'), vocabulary, {'max_seq_length': '64'}),
      text_model('bad_label', lambda input_ids: is_word(input_ids, 'bye'), vocabulary,
                 {'punct_label_ids': {'.': True}}))
