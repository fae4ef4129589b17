"""Removes the noise from a recording, as a program would from a call: logs in with an API key and pushes the sound
through a processor, one frame at a time.

    exec 3< <(build/bin/talvo_loopback)  # plays the vendor's services; without it, set your own key below
    export TALVO_SERVICES=$(head -n 1 <&3 | cut -d '"' -f 6) TALVO_API_KEY=demo PYTHONPATH=build/python
    export TALVO_LOCAL_INFERENCING=1 TALVO_MODELS_DIR=build/models  # convert on this machine
    /usr/bin/python3 examples/python/convert.py before.wav after.wav
    kill $!  # ends the services

`./dev demo` makes a before.wav. The SDK keeps its data in ./storage. The recording has 16 bits per sample.
"""
import os
import sys
import time
import wave

import numpy as np

import _talvo_module as talvo

FRAMES_PER_SECOND = 50
LOG = 'see the log in ./storage/logs'


def create_noise_cancellation(sdk, rate, channels):
    """Returns the processor, and a list to which its states are added."""
    states = []
    attributes = talvo.AudioAttributes(sampling_rate=rate, channels=channels, model_name='nc',
                                       audio_pipeline_state_notify=states.append)
    try:
        return sdk.create_audio_processor(talvo.ProcessorAttributes(attributes)), states
    except RuntimeError as error:
        sys.exit(f'{error}; {LOG}')


def convert(processor, samples, frame_length):
    """A call has a steady pace, and the SDK counts on it. Here a clock takes the microphone's place. After the last
    input silence brings out the rest, within a second."""
    awaited = len(samples)
    samples = np.append(samples, np.zeros(FRAMES_PER_SECOND * frame_length))
    spoken = time.monotonic()
    for start in range(0, len(samples), frame_length):
        converted = processor.process_frame(talvo.AudioFrame(samples[start:start + frame_length])).samples
        yield converted
        awaited -= len(converted)
        if awaited <= 0:
            break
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

        processor, states = create_noise_cancellation(sdk, rate, channels)
        with processor:
            for converted in convert(processor, samples, rate // FRAMES_PER_SECOND * channels):
                if talvo.PipelineState.NOT_RUNNING in states:
                    sys.exit(f"No server converts the sound; {LOG}. TALVO_LOCAL_INFERENCING=1 converts it here.")
                target.writeframes((np.clip(converted, -1, 1) * 32767).astype('i2'))


if __name__ == '__main__':
    main(*sys.argv[1:])
