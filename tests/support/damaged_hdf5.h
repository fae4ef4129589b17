// For programs that read damaged HDF5 files: include it in one of their source files.
//
// When the structure of a file is wrong, HDF5 itself reads a little past its buffers, loses some memory, and
// asks for absurd amounts of it, but goes on when it gets none. AddressSanitizer would end the program for
// each. It keeps watching everything else.
#pragma once

extern "C" {

// AddressSanitizer looks for these names when it starts.
// NOLINTBEGIN(bugprone-reserved-identifier)
__attribute__((visibility("default"), used)) inline const char* __asan_default_suppressions() {
  return "interceptor_via_lib:libhdf5";
}

__attribute__((visibility("default"), used)) inline const char* __lsan_default_suppressions() {
  return "leak:libhdf5";
}

__attribute__((visibility("default"), used)) inline const char* __asan_default_options() {
  return "allocator_may_return_null=1";
}
// NOLINTEND(bugprone-reserved-identifier)

}  // extern "C"
