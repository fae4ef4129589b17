"""Small models that take personal data out of a text: a network that looks each word up, and a rules document.

    write('PII1.0.ONNX.hdf5', redaction())                    "john smith, 5551234" becomes "[NAME], [NUMBER]"
    write('cities.hdf5', redaction({'paris': 'CITY'}, None))  other words, and no rules

The word "boom" makes the network's run fail.
"""
import json

import numpy as np

from model_file import text_model
from network import as_value

NAMES = {'john': 'FIRSTNAME', 'juliet': 'FIRSTNAME', 'smith': 'LASTNAME'}

# The smallest document that is of use: names, numbers of four digits or more, dates of birth, spelled words.
RULES = {
    'tag_categories': {'NAME': ['FIRSTNAME', 'LASTNAME']},
    'cleanup_rules': {'adjacent_collapse': {'pattern': r'\[[A-Z_]+\](?:\.\[[A-Z_]+\])+'}},
    'date_rules': {'kept_date_dob_sentinel_wrap': True},
    'number_rules': {'dollar_amount_pattern': r'\d+(?:\.\d\d)?', 'standalone_number': {'pattern': r'(?<!\w)\d{4,}'}},
    'context_aware': {
        'date_classifier': {'applies_to_tags': ['DATE', 'DOB'], 'sensitive_before_patterns': [r'\bborn\b']}},
    'spelled_pii': {
        'connector': r'(?:as\s+in|for)\s+',
        'patterns': {'P2_comma_letters': {'pattern': r'(?<!\w)((?:[A-Za-z],\s*){2,}[A-Za-z])\b'},
                     'P3_spaced_letters': {'pattern': r'(?<!\w)((?:[A-Z]\s+){2,}[A-Z])\b'},
                     'P4_single_phonetic': {'pattern': r'(?<!\w)([A-Za-z])\s+as\s+in\s+(\w+)'}}},
    'phonetic_span_expansion': {'pattern': r'\b([A-Za-z])\s+as\s+in\s+\w+[,.]?\s*\Z'},
}


def redaction(words=NAMES, rules=RULES, key='pii', **config):
    """The tree of a model whose network gives each of `words` its label, and "O" to all others.

    `config` adds to the model's settings, or replaces them.
    """
    labels = list(dict.fromkeys(['O', *words.values()]))
    vocabulary = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', *words]
    scores = np.float32([[words.get(word, 'O') == label for label in labels] for word in vocabulary])
    document = {} if rules is None else {'postprocess_rules.json': json.dumps(rules)}
    # The table has no row for the last word.
    return text_model(key, lambda input_ids: as_value(scores).Gather(input_ids), [*vocabulary, 'boom'],
                      {'id2label': dict(enumerate(labels)), **config}, **document)
