"""A host that has an ONNX Runtime of its own beside the SDK's:

    neighbours.py libTalvoSdk.so HOSTS_LIBRARY

Each must get its functions from its own, whichever comes first and however openly they are loaded.
"""
import os
import re
import subprocess
import sys

HOST = 'import ctypes, sys; [ctypes.CDLL(file, ctypes.RTLD_GLOBAL) for file in sys.argv[1:]]'

for libraries in (sys.argv[1:], sys.argv[:0:-1]):
    host = subprocess.run([sys.executable, '-c', HOST, *libraries], env={**os.environ, 'LD_DEBUG': 'bindings'},
                          stderr=subprocess.PIPE, text=True)
    found = re.findall(r'file \S*/(\w+)\S* \[0\] to \S*/(\w+)\S* \[0\]: .*OrtGetApiBase', host.stderr)
    assert host.returncode == 0, host.stderr.splitlines()[-1]
    assert dict(found) == {'libmirvane': 'libtalvo_onnxruntime',
                           'libpackage_own_runtime': 'libonnxruntime'}, found
