"""The models of speech intelligence, for a service to offer."""
from spoken_words import call_models

call_models('call')
