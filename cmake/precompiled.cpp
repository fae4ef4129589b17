// A precompiled header needs a source file to belong to; there is nothing else in it.
