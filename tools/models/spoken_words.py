"""Small models for a language in which each word is a loudness. spoken_words.h speaks it.

    write('models/STT1.0.ONNX.hdf5', *speech_to_text())    keys "stt", "vi_n_vad", "st_vad"
    write('models/EOC1.0.ONNX.hdf5', end_of_call())        key "eoc"
    call_models('models')                                  both, and PII1.0.ONNX.hdf5 of redaction.py

The peak of every 10 ms, times 100, is the number of a word. Repeats merge; 0 and all from 90 up are blanks.
Speech is whatever peaks above 0.01, and so the first word has the number 2.
"""
import numpy as np

from model_file import decoders, metadata, model, onnx, text_model, write
from redaction import redaction

# The same as in spoken_words.h.
WORDS = ('hello my name is john juliet smith boom goodbye thank you please yes no and number '
         'zero one two three four five six seven eight nine').split()
FIRST_WORD = 2
FIRST_BLANK = 90


def speech_to_text(vad_keys=('vi_n_vad', 'st_vad'), rate=16000):
    """The trees of a file that finds speech at 16 kHz, and transcribes it at `rate`."""
    tokens = [''] * (FIRST_BLANK - 1)  # for the numbers from 1 on; most stand for nothing
    tokens[FIRST_WORD - 1:FIRST_WORD - 1 + len(WORDS)] = ['_' + word for word in WORDS]

    def scores(x):
        number = 100 * _peaks(x, rate // 100).Reshape([-1, 1])
        from_blank = number.Min((FIRST_BLANK - number).Relu())
        return -(number - np.arange(1.0, FIRST_BLANK)).Abs().Concat(from_blank, axis=1)

    activity = [model(key, onnx(lambda x: _peaks(x, 160).Reshape([1, -1]) > 0.01)) for key in vad_keys]
    return [metadata(Version='1'), model('stt', onnx(scores), rate, **decoders(tokens)), *activity]


def end_of_call():
    """The tree of a model that is sure of the end as long as "goodbye" is among the last words."""
    vocabulary = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', 'goodbye']
    return text_model('eoc', lambda input_ids: input_ids.Equal(4).Cast(to='float32').ReduceMax(keepdims=0), vocabulary)


def call_models(folder):
    """Writes the three files that a call needs, named as the model catalogue wants them."""
    write(f'{folder}/STT1.0.ONNX.hdf5', *speech_to_text())
    write(f'{folder}/PII1.0.ONNX.hdf5', redaction())
    write(f'{folder}/EOC1.0.ONNX.hdf5', end_of_call())


def _peaks(x, hop):
    """One for every `hop` samples; the last may be of fewer."""
    return x.Abs().Reshape([1, 1, -1]).MaxPool(kernel_shape=[hop], strides=[hop], pads=[0, hop - 1])
