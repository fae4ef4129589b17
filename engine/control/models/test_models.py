"""Models that change nothing, under the keys that the engine's control asks for."""
from model_file import metadata, model, onnx, op, write
from spoken_words import call_models, speech_to_text


def copying(name, *keys, **entries):
    write(f'{name}.ONNX.hdf5', metadata(models={key: {} for key in keys}, **entries),
          *(model(key, op('CopyOp')) for key in keys))


for name in ['OB-NC1.0', 'OB-NC1.1', 'OB-NC1.2', 'OB-NC1.3', 'OB-NC1.4', 'OB-NC2.0', 'IB-NC1.0']:
    copying(name, 'snc_model')
copying('OB-NC3.0', 'none_that_is_asked_for')

copying('SE1.0', 'se_vi_n_vad', 'se_vi_g_vad', 'se_st_vad', 'se_st_vad_with_rt')

accents = [f'at_{voice}_{mode}' for voice in ('feminine', 'masculine') for mode in ('vi_n_vad', 'vi_g_vad', 'st_vad')]
copying('AT3.9.BASE.US', 'Feminine', 'Masculine')
copying('AT4.0.BASE.US', *accents)
copying('AT5.0.LATAM.US', *accents, IsSpeakerEnrollmentRequired=False)

write('wav2identity1.2.hdf5', model('a', onnx(lambda x: 2 * x)))

call_models('.')
write('STT2.0.ONNX.hdf5', *speech_to_text())
copying('STT3.0', 'none_that_is_asked_for')
