"""Writes the models that every build packages, named as the model catalogue wants them, into the current folder."""
from model_file import write
from noise_suppressor import noise_suppressor

write('OB-NC1.0.ONNX.hdf5', *noise_suppressor())
