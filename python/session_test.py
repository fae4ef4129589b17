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

import h5py
import numpy as np

import _talvo_module as talvo

BUILD = Path(talvo.__file__).parents[1]
EXAMPLE = Path(__file__).parents[1] / 'examples/python/convert.py'

BUSY_HOST = '''
import threading
import h5py
import _talvo_module as talvo

def read():
    with h5py.File('own.hdf5', 'w') as file:
        file.attrs['text'] = 'mine'
        while threading.main_thread().is_alive():
            file.attrs['text']
            reading.set()

sdk = talvo.create_sdk(talvo.InitParams())
assert sdk.activate_api_key('key').success
reading = threading.Event()
threading.Thread(target=read).start()
reading.wait()
for _ in range(3):
    sdk.create_audio_processor(talvo.ProcessorAttributes(talvo.AudioAttributes(model_name='nc'))).close()
'''


class Session(unittest.TestCase):
    def setUp(self):
        services = subprocess.Popen([BUILD / 'bin/talvo_loopback', '--until-end-of-input'],
                                    stdin=subprocess.PIPE, stdout=subprocess.PIPE)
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

    def run_program(self, *program, **environment):
        return subprocess.run([sys.executable, *program], cwd=self.folder, timeout=60,
                              env={**os.environ, 'PYTHONPATH': BUILD / 'python', 'TALVO_API_KEY': 'key', **environment},
                              capture_output=True, text=True)

    def run_example(self, **environment):
        with wave.open(str(self.folder / 'before.wav'), 'wb') as file:
            file.setparams((1, 2, 16000, 0, 'NONE', ''))
            file.writeframes(np.random.default_rng(0).normal(0, 1000, 2 * 16000).astype('i2'))
        return self.run_program(EXAMPLE, 'before.wav', 'after.wav', **environment)

    def test_example(self):
        self.run_example().check_returncode()
        with wave.open(str(self.folder / 'after.wav')) as file:
            self.assertGreater(file.getnframes(), 1.5 * 16000)
            noise = np.frombuffer(file.readframes(file.getnframes()), 'i2')[-12000:-4000].std()
        self.assertLess(noise, 300)

    def test_example_tells_when_nothing_converts(self):
        for environment, message in (({'TALVO_LOCAL_INFERENCING': '0'}, 'No server converts'),
                                     ({'TALVO_MODELS_DIR': str(self.folder)}, 'storage/logs')):
            run = self.run_example(**environment)
            self.assertEqual(run.returncode, 1)
            self.assertIn(message, run.stderr)

    def test_leaves_h5py_its_texts(self):
        with h5py.File(self.folder / 'own.hdf5', 'w') as file:
            file.attrs['text'] = 'mine'
            sdk = talvo.create_sdk(talvo.InitParams(str(self.folder)))
            self.assertTrue(sdk.activate_api_key('key').success)
            sdk.create_audio_processor(talvo.ProcessorAttributes(talvo.AudioAttributes(model_name='nc'))).close()
            self.assertEqual(file.attrs['text'], 'mine')

    def test_needs_no_pause_of_h5py(self):
        self.run_program('-c', BUSY_HOST).check_returncode()

    def test_logs_the_engines_debug_lines_when_asked_to(self):
        run = self.run_example(TALVO_LOG='debug')
        log = ''.join(file.read_text() for file in self.folder.glob('storage/logs/TalvoSdk.*'))
        self.assertRegex(log, r'\[DEBUG\] ModelDiscovery')
        self.assertNotIn('ModelDiscovery', run.stderr)


if __name__ == '__main__':
    unittest.main()
