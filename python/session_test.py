"""The module with the SDK itself, from login to converted sound. tools/loopback plays the services around it."""
import json
import os
import subprocess
import sys
import tempfile
import time
import unittest
import wave
from pathlib import Path

import numpy as np

import _talvo_module as talvo

BUILD = Path(talvo.__file__).parents[1]
EXAMPLE = Path(__file__).parents[1] / 'examples/python/convert.py'


class Session(unittest.TestCase):
    def setUp(self):
        services = subprocess.Popen([BUILD / 'bin/talvo_loopback'], stdin=subprocess.PIPE, stdout=subprocess.PIPE)
        self.addCleanup(services.communicate)  # it ends with its standard input
        os.environ.update(TALVO_SERVICES=json.loads(services.stdout.readline())['services'],
                          TALVO_MODELS_DIR=str(BUILD / 'models'), TALVO_LOCAL_INFERENCING='1')
        folder = tempfile.TemporaryDirectory()
        self.addCleanup(folder.cleanup)
        self.folder = Path(folder.name)

    def test_logs_in_and_converts(self):
        sdk = talvo.create_sdk(talvo.InitParams(str(self.folder)))
        self.assertEqual(sdk.version, talvo.__version__)
        attributes = talvo.ProcessorAttributes(talvo.AudioAttributes(channels=2, model_name='nc'))
        with self.assertRaisesRegex(RuntimeError, 'Ensure the SDK is activated'):
            sdk.create_audio_processor(attributes)
        self.assertTrue(sdk.activate_api_key('key').success)
        again = sdk.activate_api_key('key')
        self.assertEqual((again.success, again.error_type, again.message),
                         (False, talvo.SdkErrorType.BAD_REQUEST, 'User is already activated'))

        with sdk.create_audio_processor(attributes) as processor:
            del sdk  # lives on as long as its processor
            frame = talvo.AudioFrame(np.zeros(640))
            for _ in range(500):
                converted = processor.process_frame(frame)
                if converted.frame_count:
                    break
                time.sleep(0.02)
            self.assertGreater(converted.frame_count, 0)
            self.assertEqual(len(converted.samples), 2 * converted.frame_count)

    def test_example(self):
        before, after = self.folder / 'before.wav', self.folder / 'after.wav'
        with wave.open(str(before), 'wb') as file:
            file.setparams((1, 2, 16000, 0, 'NONE', ''))
            file.writeframes(np.random.default_rng(0).normal(0, 1000, 2 * 16000).astype('i2'))
        subprocess.run([sys.executable, EXAMPLE, before, after], cwd=self.folder, check=True, timeout=60,
                       env={**os.environ, 'PYTHONPATH': BUILD / 'python', 'TALVO_API_KEY': 'key'})
        with wave.open(str(after)) as file:
            self.assertGreater(file.getnframes(), 1.5 * 16000)
            noise = np.frombuffer(file.readframes(file.getnframes()), 'i2')[-8000:].std()
        self.assertLess(noise, 300)


if __name__ == '__main__':
    unittest.main()
