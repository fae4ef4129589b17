"""Folders of models for processors that transcribe: good ones, and those in which something is wrong."""
from pathlib import Path

from keypad import keypad_models
from model_file import write
from noise_suppressor import noise_suppressor
from spoken_words import call_models, end_of_call, speech_to_text

for folder in ('call', 'without_vad', 'without_pii', 'damaged_stt', 'damaged_pii'):
    call_models(folder)
write('without_vad/STT1.0.ONNX.hdf5', *speech_to_text(vad_keys=['st_vad']))
Path('without_pii/PII1.0.ONNX.hdf5').unlink()
Path('damaged_stt/STT1.0.ONNX.hdf5').write_text('not a model')
Path('damaged_pii/PII1.0.ONNX.hdf5').write_text('not a model')

# All that a softphone brings along, in one folder.
keypad_models('softphone')
write('softphone/EOC1.0.ONNX.hdf5', end_of_call())
write('softphone/OB-NC1.0.ONNX.hdf5', *noise_suppressor(), {'models': {'snc_model': {'model': {'num_threads': 2}}}})
