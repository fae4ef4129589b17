"""Writes models that transcribe and redact the tones of a telephone's keypad, into the current folder.

These tones are a language that a network can know without training: each key is one of four low frequencies
together with one of three high ones. Speech gives no text. The files are for the demo and for tests, and
don't belong among a host's models, where they would be taken for real ones. keypad.h presses the keys.
"""
import numpy as np

from model_file import decoders, metadata, model, onnx, write
from redaction import RULES, redaction

RATE = 16000
WINDOW = 320
HOP = 160
KEYS = '123456789*0#'  # row by row
ROWS = [697, 770, 852, 941]  # Hz
COLUMNS = [1209, 1336, 1477]


def scores(x):
    """For every window the score of each key, and that of the blank."""
    weights = np.hanning(WINDOW) / np.hanning(WINDOW).sum()
    waves = 2 * weights * np.exp(2j * np.pi * np.outer(ROWS + COLUMNS, np.arange(WINDOW)) / RATE)
    squares = _windowed(x, np.concatenate([waves.real, waves.imag])).Pow(2.0)
    amplitudes = (squares[:, :len(waves)] + squares[:, len(waves):]).Sqrt()
    row, column = np.divmod(np.arange(len(KEYS)), len(COLUMNS))
    keys = amplitudes.Gather(row, axis=1).Min(amplitudes.Gather(len(ROWS) + column, axis=1))
    # Of a key alone, each tone's amplitude equals the RMS of the two. Any other sound has more in it.
    blank = 0.8 * _windowed(x * x, weights[np.newaxis]).Sqrt() + 0.01
    return keys.Concat(blank, axis=1)


def _windowed(x, filters):
    """One row for every window, one column for every filter. The padding gives the shortest sound a window too."""
    filtered = x.Reshape([1, 1, -1]).Conv(filters[:, np.newaxis], strides=[HOP], pads=[HOP, HOP])
    return filtered.Squeeze([0]).Transpose()


def activity(x):
    """1 for every 10 ms that peak above 0.1."""
    return x.Abs().Reshape([1, -1, HOP]).ReduceMax(axes=[2], keepdims=0) > 0.1


def keypad_models(folder):
    """Writes the two files, named as the model catalogue wants them."""
    write(f'{folder}/STT1.0.ONNX.hdf5', metadata(Version='1.0', TotalLookAheadFrames=1),
          model('stt', onnx(scores), RATE, **decoders(list(KEYS))),
          model('vi_n_vad', onnx(activity), RATE), model('st_vad', onnx(activity), RATE))

    # The network labels nothing; the rules know numbers, and sixteen digits for a card.
    cards = {'structured_patterns': [{'pattern': r'\d{16}', 'tag': 'CARD'}]}
    rules = {**RULES, 'number_rules': {**RULES['number_rules'], **cards}}
    write(f'{folder}/PII1.0.ONNX.hdf5', redaction({}, rules))


if __name__ == '__main__':
    keypad_models('.')
