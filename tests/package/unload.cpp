// A host that loads the SDK as a plug-in and unloads it again, more than once:
//
//   unload libTalvoSdk.so STORAGE
//
// What the SDK has left in the process must still be there: its answer to SIGPIPE, for one.
#include <dlfcn.h>

#include <csignal>
#include <cstdio>

#include "talvo/talvo.h"

namespace {

template <typename Function>
Function* Find(void* library, const char* name) {
  return reinterpret_cast<Function*>(dlsym(library, name));
}

}  // namespace

int main(int, char** argv) {
  for (int round = 0; round < 2; ++round) {
    void* const library = dlopen(argv[1], RTLD_NOW);
    if (!library) return std::puts(dlerror());
    talvo_init_params params =
        Find<decltype(talvo_init_params_default)>(library, "talvo_init_params_default")();
    params.storage_dir = argv[2];
    talvo_sdk* sdk = nullptr;
    if (Find<decltype(talvo_sdk_create)>(library, "talvo_sdk_create")(&params, &sdk) != TALVO_OK) return 1;
    if (Find<decltype(talvo_sdk_destroy)>(library, "talvo_sdk_destroy")(sdk) != TALVO_OK) return 2;
    dlclose(library);
    std::raise(SIGPIPE);
  }
}
