"""What is inside the SDK must have its licence in the installed package:

    licences.py NINJA FOLDER LIBRARY...   (in the build folder)

The debug information tells from which headers code was compiled in, and ninja which archives were linked in. Those of
the compiler and the C library ask for nothing.
"""
import os
import pathlib
import re
import subprocess
import sys

FREE = {'libstdc++-12-dev', 'libgcc-12-dev', 'libc6-dev'}


def output(*command):
    return subprocess.run(command, stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True).stdout


ninja, folder, *libraries = sys.argv[1:]
inside = re.findall(r'^(/usr/.*):$', output('readelf', '--debug-dump=decodedline', *libraries), re.MULTILINE)
for library in libraries:
    inside += re.findall(r'^/usr/.*\.a$', output(ninja, '-t', 'inputs', os.path.relpath(library)), re.MULTILINE)
packages = set(re.findall(r'^([^:\n]+)', output('dpkg', '-S', *set(inside)), re.MULTILINE))
assert 'libfmt-dev' in packages, packages
missing = packages - FREE - {file.name for file in pathlib.Path(folder).iterdir()}
assert not missing, missing
