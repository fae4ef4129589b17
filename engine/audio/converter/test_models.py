"""A model file for model objects of the tests' own."""
from model_file import metadata, model, op, write

write('no_wishes.hdf5', model('snc_model', op('CopyOp')), metadata(Version='1'))
write('true_length.hdf5', model('snc_model', op('CopyOp')), metadata(BufferSizeMilliSeconds=True))
