"""Redaction models: the usual one, and others that differ from it in one thing."""
from model_file import *
from redaction import RULES, redaction

write('PII1.0.ONNX.hdf5', redaction())

# Without rules. "[" and "]" have a label too, so that a span reaches over sentinels; some pieces of words have none.
write('no_rules.hdf5', redaction({'ann': 'name', '##ie': 'name', 'paris': 'CITY', '[': 'name', ']': 'name',
                                  '##son': 'O', 'jo': 'O', '##ann': 'name'}, None))

# Rules that change the text before the network sees it, and one that swallows a sentinel.
write('more_rules.hdf5', redaction(rules={
    **RULES,
    'input_normalization': {'password_lookback': {'trigger_pattern': 'login', 'pattern': r'(jo) (hn)'},
                            'credential_deglue': {'pattern': r'(john)(?=is)'}},
    'email_rules': {'rules': [{'pattern': r'me \[\] at home', 'replacement': '[EMAIL]'}]}}))

vocabulary = ['[PAD]', '[UNK]', '[CLS]', '[SEP]']
one_score = lambda input_ids: input_ids.Reshape([1, -1, 1]).Cast(to='float32')
write('odd.hdf5',
      redaction(key='short', max_position_embeddings=4),
      redaction(key='few_labels', id2label={'2': 'LASTNAME'}),
      redaction(key='label_list', rules=None, id2label=['O', 'A', 'B']),
      redaction(key='bad_label', id2label={'1': 'FIRSTNAME', '2': 7}),
      redaction(key='bad_id', id2label={'first': 'FIRSTNAME'}),
      redaction(key='bad_length', max_position_embeddings='long'),
      redaction(key='bad_rules', rules={}),
      text_model('one_label', one_score, vocabulary, {'id2label': ['ALL']}),
      text_model('flat', lambda input_ids: input_ids.Cast(to='float32'), vocabulary),
      text_model('integer', lambda input_ids: input_ids.Reshape([1, -1, 1]), vocabulary))
