"""The models that find speech."""
from model_file import write
from spoken_words import speech_to_text

write('speech.hdf5', *speech_to_text())
