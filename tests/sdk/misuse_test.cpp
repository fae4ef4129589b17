// A host that does everything wrong must get its errors and reach its end; the sanitizers tell the rest.
#include <gtest/gtest.h>

#include <atomic>

#include "host.h"
#include "wild_host.h"

namespace talvo {
namespace {

TEST(Misuse, HasAnEnd) {
  Host host;
  host.params.models_dir = test::TestModel("softphone");
  support::Event ended;
  std::atomic<int> calls = 0;
  std::make_shared<WildHost>(host.params, ended)->Run(4, [&] { return ++calls <= 600; });
  EXPECT_TRUE(ended.wait());
}

}  // namespace
}  // namespace talvo
