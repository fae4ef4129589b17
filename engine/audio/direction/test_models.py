"""A model that halves the loudness at 16 kHz, and those of speech intelligence."""
from model_file import metadata, model, onnx, write
from spoken_words import call_models

write('half.hdf5', model('snc_model', onnx(lambda x: 0.5 * x)), metadata(BufferSizeMilliSeconds=20))
call_models('call')
