// C functions whose allocations fail, one after the other.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <new>
#include <string>

#include "loopback/server.h"
#include "support/temporary_directory.h"
#include "talvo/talvo.h"

// How many the calling thread may still make; any number when negative.
static thread_local int allocations_left = -1;

// Inlined, these three would look to the compiler as if they didn't belong together.
[[gnu::noinline]] void* operator new(std::size_t size) {
  if (allocations_left == 0) throw std::bad_alloc();
  if (allocations_left > 0) --allocations_left;
  if (void* memory = std::malloc(size == 0 ? 1 : size)) return memory;
  throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept {
  std::free(memory);
}
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept {
  std::free(memory);
}

namespace {

TEST(OutOfMemoryTest, IsAStatus) {
  const loopback::Server server;
  setenv("TALVO_SERVICES", server.services_file().c_str(), 1);
  const support::TemporaryDirectory directory;
  talvo_init_params params = talvo_init_params_default();
  params.storage_dir = directory.path().c_str();
  talvo_sdk* sdk = nullptr;
  ASSERT_EQ(talvo_sdk_create(&params, &sdk), TALVO_OK);

  const std::string text(100, 'x');
  talvo_language_translation_config translation{};
  translation.language_in = translation.language_out = text.c_str();
  talvo_synthesis_params synthesis = talvo_synthesis_params_default();
  synthesis.reason = text.c_str();
  synthesis.lt_config = &translation;
  char* version = nullptr;

  const std::function<int()> calls[] = {[&] { return talvo_sdk_get_version(sdk, &version); },
                                        [&] { return talvo_sdk_synthesis(sdk, &synthesis); }};
  for (const auto& call : calls) {
    int failures = 0;
    int status = TALVO_OUT_OF_MEMORY;
    for (; status == TALVO_OUT_OF_MEMORY; ++failures) {
      allocations_left = failures;
      status = call();
      allocations_left = -1;
    }
    EXPECT_EQ(status, TALVO_OK);
    EXPECT_GT(failures, 1);
  }
  talvo_string_free(version);
  EXPECT_EQ(talvo_sdk_destroy(sdk), TALVO_OK);
}

}  // namespace
