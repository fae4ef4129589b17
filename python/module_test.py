"""The module on its own: the SDK's place is taken by fake_sdk/, which tells what it was given."""
import array
import ctypes
import os
import subprocess
import sys
import threading
import unittest
from concurrent.futures import ThreadPoolExecutor
from unittest import mock

import numpy as np

import _talvo_module as talvo


def create_sdk(**environment):
    with mock.patch.dict(os.environ, environment):
        return talvo.create_sdk(talvo.InitParams())


def create_processor(lt_config=None, **audio_attributes):
    attributes = talvo.ProcessorAttributes(talvo.AudioAttributes(**audio_attributes), lt_config)
    return create_sdk().create_audio_processor(attributes)


def frame(*samples):
    return talvo.AudioFrame(np.array(samples, 'f'))


def run(program):
    """What a program prints, errors included, and its exit code."""
    done = subprocess.run([sys.executable, '-B', '-c', program], stdout=subprocess.PIPE,
                          stderr=subprocess.STDOUT, timeout=60, text=True)
    return done.stdout, done.returncode


class Awaited:
    """A callback that keeps what it is called with."""

    def __init__(self):
        self.called = threading.Event()

    def __call__(self, argument):
        self.argument, self.thread = argument, threading.get_ident()
        self.called.set()

    def get(self):
        assert self.called.wait(60)
        return self.argument


class Settings(unittest.TestCase):
    def test_environment_and_models_directory(self):
        for variables, told in [
                ({}, '3 ' + os.path.join(os.getcwd(), 'models')),
                ({'TALVO_ENVIRONMENT': '', 'TALVO_MODELS_DIR': ''}, '3 ' + os.path.join(os.getcwd(), 'models')),
                ({'TALVO_ENVIRONMENT': 'Dev', 'TALVO_MODELS_DIR': '/m'}, '0 /m'),
                ({'TALVO_ENVIRONMENT': 'STAGING', 'TALVO_MODELS_DIR': 'm/'}, '1 m/'),
                ({'TALVO_ENVIRONMENT': 'uat', 'TALVO_MODELS_DIR': '/m'}, '2 /m'),
                ({'TALVO_ENVIRONMENT': 'uat ', 'TALVO_MODELS_DIR': '/m'}, '3 /m')]:
            with self.subTest(variables):
                self.assertEqual(create_sdk(**variables).version, told)

    def test_local_inferencing(self):
        for value, state in [('1', talvo.PipelineState.NOT_RUNNING), ('1 ', talvo.PipelineState.RUNNING),
                             ('', talvo.PipelineState.RUNNING), ('true', talvo.PipelineState.RUNNING)]:
            with self.subTest(value), mock.patch.dict(os.environ, TALVO_LOCAL_INFERENCING=value):
                notified = Awaited()
                with create_processor(audio_pipeline_state_notify=notified):
                    self.assertIs(notified.get(), state)


class Records(unittest.TestCase):
    def test_defaults(self):
        result = talvo.SdkResult()
        self.assertEqual((result.success, result.error_type, result.message), (False, 22, ''))
        attributes = talvo.AudioAttributes()
        self.assertEqual((attributes.sampling_rate, attributes.channels, attributes.model_name), (16000, 1, ''))
        self.assertEqual(talvo.TextFrame().type_, talvo.TranscriptType.TRANSLATION)
        self.assertEqual(talvo.InitParams().storage_dir, './storage')

    def test_records_inside_records(self):
        attributes = talvo.AudioAttributes()
        attributes.cloud_inferencing_params.use_pcm16 = True
        self.assertTrue(attributes.cloud_inferencing_params.use_pcm16)
        self.assertFalse(talvo.AudioAttributes().cloud_inferencing_params.use_pcm16)

        segment = talvo.TranscriptSegment()
        segment.text = 'hello'
        data = talvo.TranscriptData()
        data.complete = [segment]
        read = data.complete
        read.append(segment)
        data.complete = []
        self.assertEqual((read[0].text, data.complete), ('hello', []))

        attributes = talvo.ProcessorAttributes(attributes, talvo.LanguageTranslationConfig('en', 'es'))
        config = attributes.lt_config
        attributes.lt_config = None
        self.assertEqual((config.language_out, attributes.lt_config), ('es', None))

    def test_callbacks_can_only_be_written(self):
        for record, name in [(talvo.AudioAttributes(), 'audio_pipeline_state_notify'),
                             (talvo.LanguageTranslationConfig('en', 'es'), 'callback')]:
            setattr(record, name, print)
            self.assertIsNone(getattr(record, name))
            with self.assertRaises(TypeError):
                setattr(record, name, None)

    def test_refuses_what_does_not_fit(self):
        for call in [lambda: talvo.AudioAttributes(channels=70000), lambda: talvo.AudioAttributes(model_name=1),
                     lambda: talvo.LanguageTranslationConfig('en'), lambda: talvo._gil_selftest(1), talvo.Sdk]:
            with self.assertRaises(TypeError):
                call()


class AudioFrames(unittest.TestCase):
    def test_refers_to_its_array_or_to_a_converted_copy(self):
        for kind, seen in [('f', 5), ('d', 0)]:
            samples = np.zeros(320, kind)
            made = talvo.AudioFrame(samples)
            samples[1] = 5
            self.assertEqual((made.frame_count, len(made.samples), made.samples[1]), (320, 320, seen))
            self.assertEqual(np.asarray(made)[1], seen)
        self.assertEqual(frame().samples.tolist(), [])

    def test_takes_what_can_only_be_read(self):
        stored = [np.frombuffer(np.array([1, -2], kind).tobytes(), kind) for kind in ('f', 'd', 'i2')]
        for samples in [*stored, frame(1, -2).samples, frame(1, -2)]:
            with self.subTest(samples):
                self.assertEqual(talvo.AudioFrame(samples).samples.tolist(), [1, -2])

    def test_views_keep_the_samples(self):
        view = frame(*range(1000)).samples[997:]
        np.full(1000, -1, 'f')  # in the place of the array, if that were free
        self.assertEqual(view.tolist(), [997, 998, 999])

    def test_refuses_other_samples(self):
        with self.assertRaises(BufferError):
            memoryview(talvo.AudioFrame.__new__(talvo.AudioFrame))
        for samples in [[0.5], array.array('d', [0.5]), np.zeros((2, 2), 'f'), None, OnAGraphicsCard()]:
            with self.subTest(samples), self.assertRaises(TypeError):
                talvo.AudioFrame(samples)


class OnAGraphicsCard:
    """Says so of an array, in the way in which libraries exchange arrays."""

    def __dlpack__(self, **_):
        capsule = np.zeros(2, 'f').__dlpack__()
        get_pointer = ctypes.pythonapi.PyCapsule_GetPointer
        get_pointer.restype, get_pointer.argtypes = ctypes.c_void_p, [ctypes.py_object, ctypes.c_char_p]
        device_type = ctypes.c_int.from_address(get_pointer(capsule, b'dltensor') + 8)
        device_type.value = 2
        return capsule


class Sdk(unittest.TestCase):
    def test_failures(self):
        with self.assertRaisesRegex(RuntimeError, '^no storage$'):
            talvo.create_sdk(talvo.InitParams('/dev/null'))
        for key, success in [('good', True), ('bad', False)]:
            result = create_sdk().activate_api_key(key)
            self.assertEqual((result.success, result.error_type, result.message),
                             (success, talvo.SdkErrorType.UNAUTHORIZED, 'key: ' + key))
        with self.assertRaisesRegex(RuntimeError, '^create_audio_processor failed: the SDK returned no processor. '
                                                  'Ensure the SDK is activated and the requested model is entitled '
                                                  'to the activated user.$'):
            create_processor(model_name='refused')


class AudioProcessors(unittest.TestCase):
    def test_counts_frames_of_all_channels(self):
        with create_processor(channels=2) as processor:
            converted = processor.process_frame(frame(*range(640)))
            self.assertEqual((converted.frame_count, converted.samples.tolist()), (320, list(range(640))))
            self.assertEqual(processor.process_frame(converted).frame_count, 320)
            with self.assertRaises(ValueError):
                processor.process_frame(frame(1, 2, 3))

    def test_returned_samples_stay(self):
        processor = create_processor()
        first = processor.process_frame(frame(1, 2))
        processor.process_frame(frame(3, 4))
        processor.close()
        self.assertEqual(first.samples.tolist(), [1, 2])

    def test_closes_once(self):
        with self.assertRaises(KeyError), create_processor() as processor:
            raise KeyError
        processor.close()
        with self.assertRaisesRegex(RuntimeError, '^process_frame called on a closed AudioProcessor$'):
            processor.process_frame(frame(1))

    def test_closes_while_another_thread_is_inside(self):
        for _ in range(20):
            processor = create_processor(audio_pipeline_state_notify=lambda state: None)
            inside = threading.Event()

            def push(samples):
                with self.assertRaises(RuntimeError):
                    while True:
                        converted = processor.process_frame(frame(*samples))
                        inside.set()
                        self.assertEqual(converted.samples.tolist(), samples)

            with ThreadPoolExecutor(2) as threads, processor:
                pushes = [threads.submit(push, samples) for samples in ([1, 2], [3, 4])]
                self.assertTrue(inside.wait(60))
            for pushed in pushes:
                pushed.result()


class Callbacks(unittest.TestCase):
    def test_come_from_other_threads(self):
        callback = Awaited()
        self.assertIsNone(talvo._gil_selftest(callback))
        self.assertEqual(callback.argument, 42)
        self.assertNotEqual(callback.thread, threading.get_ident())

    def test_errors_go_to_the_unraisable_hook(self):
        def callback(_):
            raise error

        error = ValueError()
        reports = []
        with mock.patch('sys.unraisablehook', lambda report: reports.append((report.exc_value, report.object))):
            self.assertIsNone(talvo._gil_selftest(callback))
        (raised, source), = reports
        self.assertEqual(repr(raised), "RuntimeError('error in Talvo callback')")
        self.assertIs(raised.__cause__, error)
        self.assertIs(source, callback)

    def test_texts_can_be_kept(self):
        callback = Awaited()
        with create_processor(talvo.LanguageTranslationConfig('en', 'es', callback=callback)):
            text = callback.get()
        self.assertEqual((text.type_, text.transcript_data_.complete[0].text), (1, 'en to es'))


class TheInterpreter(unittest.TestCase):
    def test_ends_whatever_the_sdk_is_doing(self):
        program = '''
import threading
import numpy as np
import _talvo_module as talvo

called = threading.Event()
def on_state(state): called.set()
sdk = talvo.create_sdk(talvo.InitParams('tell'))
attributes = talvo.ProcessorAttributes(talvo.AudioAttributes(audio_pipeline_state_notify=on_state))
processor = sdk.create_audio_processor(attributes)
called.wait()
'''
        push = '''
def push():
    while not stop: processor.process_frame(talvo.AudioFrame(np.zeros(320)))
stop = []
thread = threading.Thread(target=push, daemon=True)
thread.start()
'''
        make_frames = '''
def make_frames():
    while True: talvo.AudioFrame(doubles)
doubles = np.zeros(100000)
for _ in range(2): threading.Thread(target=make_frames, daemon=True).start()
'''
        wait = 'import atexit; atexit.register(lambda: (stop.append(1), thread.join()))'
        for doing, program, output in [
                ('calling back', program, 'The SDK ended\n'),
                ('converting', program + push, ''),
                ('nothing, while NumPy converts samples', program + make_frames, ''),
                ('converting for a thread that is waited for', wait + program + push, 'The SDK ended\n')]:
            with self.subTest(doing):
                self.assertEqual(run(program), (output, 0))

    def test_tells_why_the_import_failed(self):
        output, _ = run('import sys\n'
                        "sys.modules['atexit'] = sys\n"
                        'try: import _talvo_module\n'
                        'except ImportError as error: print(error, repr(error.__cause__), sep="\\n")\n')
        self.assertEqual(output, 'Encountered an error while initializing the extension.\n'
                                 "AttributeError(\"module 'sys' has no attribute 'register'\")\n")


if __name__ == '__main__':
    unittest.main()
