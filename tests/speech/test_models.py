"""Models for voice activity, speech to text and the end of a call."""
from model_file import *

# Voice activity: 1 for every 160 samples with a peak above 0.5, the rate that the network is told, and speech in
# the first window alone.
loud = onnx(lambda x: x.Abs().Reshape([1, -1, 160]).ReduceMax(axes=[2], keepdims=0) > 0.5)
write('activity.hdf5', metadata(Version='1'),
      model('loud', loud),
      model('rate', onnx(lambda x, sr: 0 * x[:, ::160] + sr.Cast(to='float32') / 16000.0)),
      model('first', onnx(lambda x, h: {'y': 0 * x[:, ::160] + (h < 1), 'h_out': h + 1})),
      model('short', onnx(lambda x: x[:, ::320])),
      model('two_rows', op('DynamicConcatOp', loud, loud)))
write('activity_without_metadata.hdf5', model('loud', loud))
write('activity_without_window.hdf5', metadata(Version='1', BufferSizeMilliSeconds=0), model('loud', loud))

# Speech to text: two frames of what comes in, or two frames that say "bye".
copy = op('CopyOp')
twice = op('DynamicConcatOp', copy, copy)
words = {'a': 0}
write('speech.hdf5',
      model('en US|..', twice, **decoders(['a'], words)),
      model('greedy', twice, **decoders(['a'])),
      model('silent', twice),
      model('bye', copy, **decoders(['bye'])),
      model('odd_attributes', twice, **decoders(['a'], words, alpha=[1.0] * 1000, beam_size=False)),
      model('no_beam', twice, **decoders(['a'], words, beam_size=0)),
      normaliser('itn', {'a': '1'}))

vocabulary = ['[PAD]', '[UNK]', '[CLS]', '[SEP]', 'bye']
write('stops.hdf5', text_model(
    'pnc', lambda input_ids: input_ids.Reshape([1, -1, 1]).Equal(4).Cast(to='float32') * [-1.0, 1.0],
    vocabulary, config={'punct_label_ids': {'O': 0, '.': 1}}))

# End of call: always sure, or as sure as there is a "bye" in the window.
write('end.hdf5', text_model('sure', lambda input_ids: [[0.98]], vocabulary),
      text_model('integer', lambda input_ids: np.int64([[1]]), vocabulary))
write('true_threshold.hdf5', text_model('sure', lambda input_ids: [[0.98]], vocabulary),
      metadata(OutboundThreshold=True))
write('bye.hdf5', text_model(
    'bye', lambda input_ids: input_ids.Equal(4).Cast(to='float32').ReduceMax(keepdims=0), vocabulary),
      metadata(models={'bye': {'MaxSeqLength': 5, 'InboundThreshold': 1.5}}))
