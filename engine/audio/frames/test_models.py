"""Models that change nothing but the loudness, in folders as a host would install them."""
from model_file import metadata, model, onnx, write


def gain_model(name, gain):
    write(name, model('snc_model', onnx(lambda x: gain * x)),
          metadata(BufferSizeMilliSeconds=50, models={'snc_model': {}}))


gain_model('outbound/OB-NC1.9.ONNX.hdf5', 0.25)
gain_model('outbound/OB-NC1.10.ONNX.hdf5', 0.5)
gain_model('inbound/IB-NC1.0.ONNX.hdf5', 0.5)
