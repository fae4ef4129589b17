"""What a host installs for an agent's desktop. The voice models change nothing."""
from model_file import metadata, model, onnx, op, write
from spoken_words import call_models

for name in ['OB-NC1.0', 'OB-NC2.0', 'AT4.0.BASE.US']:
    write(f'installed/{name}.ONNX.hdf5', model('snc_model', op('CopyOp')), metadata(Version='1'))
call_models('installed')

# The embedding is the recording but for its last sample, which is the verdict.
write('installed/wav2identity1.5.hdf5', model('identity', onnx(lambda x: 1 * x)))
