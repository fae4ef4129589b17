from model_file import *

phrases = {'one': '1', 'twenty one': '21'}
optional = {'postprocessor.ascii_proto': 'p'}, {'post_process.far': 'p'}
write('itn.hdf5',
      normaliser('all', phrases), model('all', op('CopyOp'), config=optional[0], fst=optional[1]),
      normaliser('no_verbalizer', phrases), model('no_verbalizer', op('CopyOp'), fst={'verbalize.far': None}),
      normaliser('bad_rules', phrases), model('bad_rules', op('CopyOp'), fst={'tokenize_and_classify.far': 'no table'}))
