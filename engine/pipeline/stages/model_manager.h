// Holds the one model of its kind that all controllers of the process work with, and lets one thread at a
// time call it.
//
//   auto& holder = ModelManager<nn::ISTT>::Instance();
//   holder.AddUser();
//   holder.Reload([] { return LoadedModel(); });  // for all users
//   holder.Execute([&](nn::ISTT& model) { return model.Transcribe(samples); });
//   holder.Unload();                              // the model stays as long as it has another user
#pragma once

#include <memory>
#include <mutex>
#include <utility>

namespace talvo {

// The holder's two complaints, out of line because of the log.
void ReportMissingReplacement();
[[noreturn]] void ThrowModelNotLoaded();

template <typename T>
class ModelManager {
 public:
  // Never destroyed: a host's processor may still be at work when the process ends.
  static ModelManager& Instance() {
    static auto& holder = *new ModelManager;
    return holder;
  }

  // The model before it goes on serving while `factory` loads, and stays when that throws or returns null.
  template <typename Factory>
  void Reload(const Factory& factory) {
    std::unique_ptr<T> model = factory();
    if (!model) return ReportMissingReplacement();
    const std::lock_guard lock(mutex_);
    model_ = std::move(model);
  }

  // Returns what `function` makes of the model. Throws when there is none.
  template <typename Function>
  auto Execute(const Function& function) {
    const std::lock_guard lock(mutex_);
    if (!model_) ThrowModelNotLoaded();
    return function(*model_);
  }

  bool IsLoaded() {
    const std::lock_guard lock(mutex_);
    return model_ != nullptr;
  }

  // Before Reload(), or the last user before this one might take the new model with it.
  void AddUser() {
    const std::lock_guard lock(users_mutex_);
    ++users_;
  }

  // Ends one use. Only the last user deletes the model, and only that one waits for a call of it.
  void Unload() {
    const std::lock_guard users_lock(users_mutex_);
    if (users_ > 0 && --users_ > 0) return;
    const std::lock_guard lock(mutex_);
    model_.reset();
  }

 private:
  std::mutex users_mutex_;  // taken first
  int users_ = 0;
  std::mutex mutex_;  // held while the model is called
  std::unique_ptr<T> model_;
};

}  // namespace talvo
