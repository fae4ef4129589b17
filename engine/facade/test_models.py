"""The models of speech intelligence, for a service to offer, and those that an enrolment needs."""
from model_file import metadata, model, onnx, op, write
from spoken_words import call_models

call_models('call')

write('voice/AT4.0.BASE.US.ONNX.hdf5', model('snc_model', op('CopyOp')), metadata(Version='1'))
# The embedding is the recording but for its last sample, which is the verdict.
write('voice/wav2identity1.5.hdf5', model('identity', onnx(lambda x: 1 * x)))
