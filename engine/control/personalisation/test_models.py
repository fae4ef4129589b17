"""Embedding models that return the recording, scaled. Its last sample is therefore the verdict."""
from model_file import model, onnx, write

for name, scale in [('wav2identity1', 1), ('wav2identity1.10', 2), ('wav2identity1.9.2', 3),
                    ('wav2identity2.0.0.0', 4), ('_wav2identity3', 5)]:
    write(f'{name}.hdf5', model('a', onnx(lambda x: scale * x)))
write('broken/wav2identity1.0.hdf5', {'metadata': '{'})
