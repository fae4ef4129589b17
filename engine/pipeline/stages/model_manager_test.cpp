#include "pipeline/stages/model_manager.h"

#include <gmock/gmock.h>

#include <stdexcept>

namespace talvo {
namespace {

int Held(ModelManager<int>& holder) {
  return holder.Execute([](int model) { return model; });
}

TEST(ModelManagerTest, KeepsItsModelUnlessThereIsANewOne) {
  ModelManager<int> holder;
  EXPECT_THAT([&] { Held(holder); }, testing::ThrowsMessage<std::runtime_error>(
                                         "ModelManager::Execute called before model is loaded."));
  holder.Reload([] { return std::make_unique<int>(1); });
  holder.Reload([] { return nullptr; });
  EXPECT_THROW(holder.Reload([]() -> std::unique_ptr<int> { throw std::runtime_error("damaged"); }),
               std::runtime_error);
  // The old one serves while the new one loads.
  holder.Reload([&] { return std::make_unique<int>(Held(holder) + 1); });
  EXPECT_EQ(Held(holder), 2);
}

}  // namespace
}  // namespace talvo
