"""The generator's examples, as it writes them and once more with all their data packed."""
import os
import runpy

import model_file

runpy.run_module('test_models')
model_file._shrinks = lambda array: array.ndim > 0 and array.size > 0
os.mkdir('packed')
os.chdir('packed')
runpy.run_module('test_models')
