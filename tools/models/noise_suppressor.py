"""A noise suppressor for speech at 16 kHz, as a network that needs no training.

The sound is cut into overlapping frames, one every 10 ms, and each frame into frequencies. For every frequency
the network keeps an estimate of the steady noise, turns down what doesn't stand out from it, and adds the frames
up again. A block is any multiple of 10 ms; what comes out is what went in, DELAY samples later.

The noise is estimated from how likely each frame holds speech, and the gain from the speech-to-noise ratio
smoothed over time, so that the remaining noise doesn't warble.
"""
import json

import numpy as np

from model_file import metadata, model, onnx, scan

RATE = 16000
HOP = 160
FRAME = 480
DELAY = FRAME - HOP
BINS = FRAME // 2 + 1

QUIETEST = 1e-10         # power that counts as silence; keeps divisions finite
FIRST_NOISE = 2e-4       # what the noise is taken for at first, and more of it in the lows, as in most rooms
NOISE_MEMORY = 0.8       # per frame, as all memories here
PRESENCE_MEMORY = 0.9
SPEECH_MEMORY = 0.97
SPEECH_TO_NOISE = 31.6   # how far speech stands out where there is some: 15 dB
LOWEST_GAIN = 0.1        # a little noise stays; silence would sound like a dropped call


def noise_suppressor(block_ms=20, key='snc_model'):
    """The trees of a noise-cancellation model that works in blocks of `block_ms`."""
    if block_ms % 10:
        raise ValueError('a block is a multiple of 10 ms')
    first = {'noise': [round(FIRST_NOISE * (1 + 100 / (1 + bin)), 7) for bin in range(BINS)]}
    graph = onnx(suppress, metadata={'state_init_value': json.dumps(first)}, past=[1, DELAY], tail=[1, DELAY],
                 noise=[BINS], presence=[BINS], speech=[BINS])
    return model(key, graph, in_fs=RATE, lookahead=DELAY), metadata(
        Version='1.0', Algorithm='NoiseSuppressor', DefaultProvider='CPU', DefaultNumThreads=1,
        InputSampleRate=RATE, OutputSampleRate=RATE, BufferSizeReqMultipleMilliSeconds=10,
        BufferSizeMilliSeconds=block_ms, TotalLookAheadMilliSeconds=1000 * DELAY // RATE, models={key: {}})


def suppress(x, past, tail, noise, presence, speech):
    """The network. `past` is the end of the last block, `tail` what its frames add to this one."""
    x = x.IsNaN().Where(0, x).Clip(-4, 4)  # one bad sample would stay in the states for ever
    sound = past.Concat(x, axis=1)
    waves = sound.Reshape([1, 1, -1]).Conv(analysis(), strides=[HOP]).Reshape([2, BINS, -1])
    power = (waves * waves).ReduceSum([0], keepdims=0)
    noise, presence, speech, gains = scan(next_gain, [noise, presence, speech], power.Transpose(perm=[1, 0]))
    waves = (waves * gains.Transpose(perm=[1, 0])).Reshape([1, 2 * BINS, -1])
    result = waves.ConvTranspose(synthesis(), strides=[HOP]).Reshape([1, -1]) + tail.Concat(0 * x, axis=1)
    return {'y': result[:, :-DELAY], 'past_out': sound[:, -DELAY:], 'tail_out': result[:, -DELAY:],
            'noise_out': noise, 'presence_out': presence, 'speech_out': speech}


def next_gain(noise, presence, speech, power):
    """One frame: the new estimates of the noise, of how steadily there was speech, of its power; and the gain."""
    noise = noise.Max(QUIETEST)
    likely = 1 / (1 + (1 + SPEECH_TO_NOISE) * (power / noise * (-SPEECH_TO_NOISE / (1 + SPEECH_TO_NOISE))).Exp())
    presence = PRESENCE_MEMORY * presence + (1 - PRESENCE_MEMORY) * likely
    likely = likely.Min(1 - 0.01 * (presence > 0.99))  # speech never lasts that long: the noise has grown
    noise = NOISE_MEMORY * noise + (1 - NOISE_MEMORY) * (likely * noise + (1 - likely) * power)
    noise = noise.Max(QUIETEST)
    ratio = SPEECH_MEMORY * speech / noise + (1 - SPEECH_MEMORY) * (power / noise - 1).Relu()
    gain = ratio / (1 + ratio)
    return noise, presence, gain * gain * power, gain.Max(LOWEST_GAIN)


def window():
    """Applied before and after; the squares of overlapping windows add up to FRAME / HOP / 2."""
    return np.sin(np.pi * np.arange(FRAME) / FRAME)


def waveforms():
    """The cosines, then the sines, of all frequencies of a frame."""
    phase = 2 * np.pi * np.outer(np.arange(BINS), np.arange(FRAME)) / FRAME
    return np.concatenate([np.cos(phase), np.sin(phase)])


def analysis():
    """From a frame to its frequencies; white noise has the power of one of its samples in each."""
    return (waveforms() * window() / np.sqrt(FRAME / 2))[:, None, :]


def synthesis():
    """Back again. All frequencies but the first and the last stand for two."""
    weights = np.full(BINS, 2.0)
    weights[[0, -1]] = 1
    scale = np.sqrt(FRAME / 2) / FRAME / (FRAME / HOP / 2)
    return (np.tile(weights, 2)[:, None] * waveforms() * window() * scale)[:, None, :]
