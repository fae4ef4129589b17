// Holds one loaded model, and lets one thread at a time call it. All who work with the same model file share
// its holder, and the model goes with the last of them. It is never replaced: nobody's model changes under a
// call.
//
//   const SharedModel<nn::ISTT> stt = ModelManager<nn::ISTT>::Of(path, {key});
//   stt->Load([] { return LoadedModel(); });  // unless it serves already
//   stt->Execute([&](nn::ISTT& model) { return model.Transcribe(samples); });
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <stop_token>
#include <string>
#include <vector>

namespace talvo {

// Tells the file from all others, and from those that had its name before or will have it. It is another one
// in a forked process, which must not share its parent's models: it lacks the thread that was calling them.
std::string IdentityOfFile(const std::string& path);

// The holder's two complaints, out of line because of the log.
void ReportMissingModel();
[[noreturn]] void ThrowModelNotLoaded();

template <typename T>
class ModelManager {
 public:
  // The holder for these models of the file as it is now, empty when nobody has it yet.
  static std::shared_ptr<ModelManager> Of(const std::string& path, std::vector<std::string> keys) {
    // Never destroyed: a host's processor may still be at work when the process ends.
    static auto& mutex = *new std::mutex;
    static auto& holders = *new std::map<std::vector<std::string>, std::weak_ptr<ModelManager>>;
    keys.push_back(IdentityOfFile(path));
    const std::lock_guard lock(mutex);
    std::erase_if(holders, [](const auto& entry) { return entry.second.expired(); });
    std::weak_ptr<ModelManager>& known = holders[keys];
    std::shared_ptr<ModelManager> holder = known.lock();
    if (!holder) known = holder = std::make_shared<ModelManager>();
    return holder;
  }

  // Has `factory` load the model if there is none, and tells whether there is one then. Others who want it
  // wait meanwhile. Once `abandoned` is requested, no load begins.
  template <typename Factory>
  bool Load(const Factory& factory, const std::stop_token& abandoned = {}) {
    const std::lock_guard lock(mutex_);
    if (model_ || abandoned.stop_requested()) return model_ != nullptr;
    model_ = factory();
    if (!model_) ReportMissingModel();
    return model_ != nullptr;
  }

  // Returns what `function` makes of the model. Throws when there is none.
  template <typename Function>
  auto Execute(const Function& function) {
    const std::lock_guard lock(mutex_);
    if (!model_) ThrowModelNotLoaded();
    return function(*model_);
  }

 private:
  std::mutex mutex_;  // held while the model is loaded or called
  std::unique_ptr<T> model_;
};

template <typename T>
using SharedModel = std::shared_ptr<ModelManager<T>>;

}  // namespace talvo
