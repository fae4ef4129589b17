# Model files that tell something about themselves. The catalogue reads nothing else of them.
from model_file import *

write('AT2.0.AFRME.US.ONNX.hdf5', metadata(IsSpeakerEnrollmentRequired=False, models={'b': {}, 'a': {}}))
write('AT1.0.BASE.US.ONNX.hdf5', metadata(IsSpeakerEnrollmentRequired=True, models={'Feminine': {}, 'Masculine': {}}))
write('OB-NC1.0.ONNX.hdf5', metadata(models=['snc_model'], IsSpeakerEnrollmentRequired=False))
write('SE1.0.ONNX.hdf5', metadata(models={'snc_model': {}}, IsSpeakerEnrollmentRequired='no'))
write('STT1.0.ONNX.hdf5', {'metadata': '{'})
