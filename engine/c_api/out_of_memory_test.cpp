// C functions whose allocations fail, one after the other.
#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <string>

#include "loopback/server.h"
#include "support/memory_shortage.h"
#include "support/temporary_directory.h"
#include "talvo/talvo.h"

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
      const support::MemoryShortage shortage(failures);
      status = call();
    }
    EXPECT_EQ(status, TALVO_OK);
    EXPECT_GT(failures, 1);
  }
  talvo_string_free(version);
  EXPECT_EQ(talvo_sdk_destroy(sdk), TALVO_OK);
}

}  // namespace
