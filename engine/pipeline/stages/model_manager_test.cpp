/*
 * Checks model holders with plain integers for models, so that the number read back tells which
 * load won. The fixture writes a small file, and each test gets a holder for it, loads through
 * factories and reads through Execute. Where two users compete, the second thread starts inside
 * the first one's factory, while the holder's mutex is taken, so the result doesn't depend on
 * timing.
 */
#include "pipeline/stages/model_manager.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>
#include <future>
#include <stdexcept>

#include "support/temporary_directory.h"

namespace talvo {
namespace {

int Held(ModelManager<int>& holder) {
  return holder.Execute([](int model) { return model; });
}

class ModelManagerTest : public testing::Test {
 protected:
  ModelManagerTest() { std::ofstream(path_) << "one"; }

  std::shared_ptr<ModelManager<int>> Holder(const std::string& key = "a") {
    return ModelManager<int>::Of(path_, {key});
  }

  const support::TemporaryDirectory directory_;
  const std::string path_ = directory_.path() / "model";
};

TEST_F(ModelManagerTest, LoadsAModelOnceAndKeepsIt) {
  const auto holder = Holder();
  EXPECT_FALSE(holder->Load([] { return nullptr; }));
  EXPECT_THROW(holder->Load([]() -> std::unique_ptr<int> { throw std::runtime_error("damaged"); }),
               std::runtime_error);
  EXPECT_THAT([&] { Held(*holder); }, testing::ThrowsMessage<std::runtime_error>(
                                          "ModelManager::Execute called before model is loaded."));

  // It must outlive the factory: a future of std::async waits in its destructor, and the other
  // load can't end while this one holds the mutex.
  std::future<bool> other;
  EXPECT_TRUE(holder->Load([&] {
    other =
        std::async(std::launch::async, [&] { return holder->Load([] { return std::make_unique<int>(2); }); });
    return std::make_unique<int>(1);
  }));
  EXPECT_TRUE(other.get());
  EXPECT_EQ(Held(*holder), 1);
}

// An SDK that ends waits for the load of another one, but not for one of its own after that.
TEST_F(ModelManagerTest, BeginsNoLoadForAnAbandonedUser) {
  const auto holder = Holder();
  std::stop_source abandoned;
  std::future<bool> other;
  holder->Load([&] {
    other = std::async(std::launch::async, [&] {
      return holder->Load([] { return std::make_unique<int>(2); }, abandoned.get_token());
    });
    // Requested before the mutex is free, so the other load sees it whenever it gets its turn.
    abandoned.request_stop();
    return nullptr;
  });
  EXPECT_FALSE(other.get());
}

TEST_F(ModelManagerTest, SharesAFileUntilItIsReplacedOrNobodyHasIt) {
  auto holder = Holder();
  holder->Load([] { return std::make_unique<int>(1); });
  const std::string link = directory_.path() / "link", update = directory_.path() / "update";
  std::filesystem::create_symlink(path_, link);
  // The identity comes from stat, which follows the link to the same inode.
  EXPECT_EQ(ModelManager<int>::Of(link, {"a"}), holder);
  EXPECT_NE(Holder("b"), holder);
  // Of a forked process's threads only one is there, and another may have been calling the model.
  EXPECT_EXIT(_exit(Holder() == holder ? 1 : 0), testing::ExitedWithCode(0), "");

  std::ofstream(update) << "two";
  // The name now leads to another inode, so Of makes a new holder while the old one keeps its
  // model.
  std::filesystem::rename(update, path_);
  EXPECT_NE(Holder(), holder);
  EXPECT_EQ(Held(*holder), 1);

  holder = Holder();
  holder->Load([] { return std::make_unique<int>(2); });
  // The map has only a weak pointer, so the next holder starts empty and Execute throws.
  holder.reset();
  EXPECT_ANY_THROW(Held(*Holder()));
}

}  // namespace
}  // namespace talvo
