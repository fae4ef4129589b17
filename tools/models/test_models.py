"""The models of the tests in this folder: the examples in the manual of model_file.py, which so can't go stale."""
import textwrap

import model_file

examples = model_file.__doc__.partition('To copy from:\n')[2]
imports = 'from model_file import *\nfrom noise_suppressor import noise_suppressor\nfrom redaction import redaction\n'
exec(imports + textwrap.dedent(examples))
