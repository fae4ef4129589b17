/* Lets the archive that holds AEC3 go into a shared library.
 *
 * The archive was compiled for programs, and reaches stdout and stderr in a way that only works for variables
 * of the same binary. The linker's --wrap therefore sends every use of the two inside libTalvoSdk to the copies
 * here, which are filled before any other constructor of the library runs. */
#include <stdio.h>

extern FILE *__real_stdout, *__real_stderr;

__attribute__((visibility("hidden"))) FILE *__wrap_stdout, *__wrap_stderr;

__attribute__((constructor(101))) static void copy_standard_streams(void) {
  __wrap_stdout = __real_stdout;
  __wrap_stderr = __real_stderr;
}
