"""Removes the noise from a recording, as a program would from a call: logs in with an API key and pushes the sound
through a processor, one frame at a time.

    export TALVO_API_KEY=... PYTHONPATH=build/python
    export TALVO_LOCAL_INFERENCING=1 TALVO_MODELS_DIR=build/models  # convert on this machine
    /usr/bin/python3 examples/python/convert.py before.wav after.wav

The SDK keeps its data in ./storage. The recording has 16 bits per sample.
"""
import os
import sys
import time
import wave

import numpy as np

import _talvo_module as talvo

FRAMES_PER_SECOND = 50


def convert(processor, samples, frame_length):
    """A call has a steady pace, and the SDK counts on it. Here a clock takes the microphone's place."""
    spoken = time.monotonic()
    for start in range(0, len(samples), frame_length):
        yield processor.process_frame(talvo.AudioFrame(samples[start:start + frame_length])).samples
        spoken += 1 / FRAMES_PER_SECOND
        time.sleep(max(0, spoken - time.monotonic()))


def main(before, after):
    sdk = talvo.create_sdk(talvo.InitParams())
    login = sdk.activate_api_key(os.environ['TALVO_API_KEY'])
    if not login.success:
        sys.exit(f'The login failed: {login.message}')

    with wave.open(before) as source, wave.open(after, 'wb') as target:
        target.setparams(source.getparams())
        rate, channels = source.getframerate(), source.getnchannels()
        samples = np.frombuffer(source.readframes(source.getnframes()), 'i2') / 32768

        attributes = talvo.AudioAttributes(sampling_rate=rate, channels=channels, model_name='nc')
        with sdk.create_audio_processor(talvo.ProcessorAttributes(attributes)) as processor:
            for converted in convert(processor, samples, rate // FRAMES_PER_SECOND * channels):
                target.writeframes((np.clip(converted, -1, 1) * 32767).astype('i2'))


if __name__ == '__main__':
    main(*sys.argv[1:])
