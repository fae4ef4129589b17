"""A network of usual size, 240 operators with 24 MB of weights, and the tests' small model for personal data."""
import numpy as np
from model_file import *
from redaction import redaction
from spoken_words import call_models

random = np.random.default_rng(0)


def voice(x):
    sound = x.Reshape([-1, 320])
    for _ in range(60):
        weights, offsets = random.normal(scale=0.05, size=(2, 320, 320)).astype('float32')
        sound = sound + (sound.MatMul(weights) + offsets[0]).Tanh()
    return sound.Reshape([1, -1])


write('voice.hdf5', model('voice', onnx(voice)))
write('names.hdf5', redaction())
call_models('call')
