"""The models of a call, and folders in which something is different."""
from pathlib import Path

from model_file import write
from redaction import redaction
from spoken_words import call_models, speech_to_text

call_models('call')
write('stt_at_8khz.hdf5', *speech_to_text(rate=8000))
write('pii_without_names.hdf5', redaction({}))
Path('damaged.hdf5').write_text('not a model')
