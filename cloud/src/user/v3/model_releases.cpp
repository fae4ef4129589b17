// The choice of the user's models: the group's settings name versions, the account service their files.
#include <algorithm>

#include "user/v3/log.h"
#include "user/v3/models/releases.h"
#include "user/v3/models/variants.h"
#include "user/v3/user_v3.h"
#include "user/v3/user_v3_ref.h"

namespace talvo_sdk::user::v3 {
namespace {

using model_service::ModelSelection;
using types::structs::ModelInfo;

// Tasks that work on their starter's variables. They have ended before those do, also after an exception.
struct ScopedTasks {
  // Whoever declares a ScopedTasks must do so after the variables its tasks use: locals are
  // destroyed in reverse order, so this wait then comes before their end.
  ~ScopedTasks() {
    for (const tasks::Task& task : tasks) task.wait();
  }

  std::vector<tasks::Task> tasks;
};

}  // namespace

// Works on a copy of the entitlements, builds the models from it and completes them through the
// account service. The caller gets the whole selection or an error: one model whose releases
// cannot be fetched fails the call.
Expected<ModelSelection, UserError> UserV3::select_models(const std::stop_token& stop) {
  std::unique_lock lock(ref_->mutex);
  const std::optional<GroupEntitlementsData> entitlements = ref_->entitlements;
  // Released before the requests, so that no network wait holds the mutex. The copy stays valid if
  // the stored entitlements are replaced meanwhile.
  lock.unlock();
  if (!entitlements) {
    log.error("No group entitlements available");
    return fail({UserError::UnknownError, "No group entitlements available"});
  }

  const GroupSettings& settings = entitlements->settings;
  const types::structs::DownloadPreferences& downloads = settings.download_preferences;
  ModelSelection selection{
      .models = model_variants(entitlements->features, settings),
      .time_window = download::DownloadTimeWindow::from_strings(downloads.start_time, downloads.end_time,
                                                                settings.timezone),
  };
  // Zero sets no limit here: the selection keeps its default.
  if (downloads.network_throttle_speed_in_kbps > 0) {
    selection.speed_limit_in_kbps = downloads.network_throttle_speed_in_kbps;
  }
  // The call changes selection.models in place, and the lambda runs only after it has succeeded,
  // so the move takes the completed list.
  return fetch_and_update_model_download_urls(selection.models, stop).map([&] {
    return std::move(selection);
  });
}

// Models whose release needs a newer SDK leave the list.
UserV3::Result UserV3::fetch_and_update_model_download_urls(std::vector<ModelInfo>& models,
                                                            const std::stop_token& stop) {
  const std::vector<Releases> answers = get_releases_of_all(models, stop);
  // Checked before the answers, so that a stop is reported as one and not as the failed request it
  // may have caused.
  if (stop.stop_requested()) return stopped();
  std::vector<std::string> skipped;
  for (std::size_t i = 0; i < models.size(); ++i) {
    // The first failure in list order ends the call. Models before it are already changed by then,
    // so the list is of no use after an error.
    if (!answers[i]) {
      log.error("Failed to fetch model releases for version '{}'", models[i].model_version);
      return fail(answers[i].error());
    }
    process_model_release(*answers[i], *system_info_, model_service_, models[i], skipped);
  }
  // Removal waits until the loop is over, because answers and models are matched by index. It goes
  // by version, so one skipped version takes out both directions that ask for it.
  std::erase_if(models,
                [&](const ModelInfo& model) { return std::ranges::count(skipped, model.model_version); });
  return {};
}

// Asks for all at once. An answer belongs to the model at its position: two models may have one version.
std::vector<UserV3::Releases> UserV3::get_releases_of_all(const std::vector<ModelInfo>& models,
                                                          const std::stop_token& stop) {
  // Filled with an error in advance, so a position that no task has written reads as a failure.
  std::vector<Releases> answers(models.size(),
                                fail({UserError::UnknownError, "The request could not be run"}));
  {
    // The inner block ends before the return, so the answers are handed over only after the last
    // task has stopped writing.
    ScopedTasks requests;
    // Room is made before the first start: if push_back had to allocate and failed, a running task
    // would be left that nobody waits for.
    requests.tasks.reserve(models.size());
    for (std::size_t i = 0; i < models.size(); ++i) {
      // The index is captured by value because the loop goes on changing it. Each task writes only
      // its own element, which needs no lock. The token of the runtime is ignored in favour of the
      // caller's.
      requests.tasks.push_back(runtime_.start([&, i](const std::stop_token&) {
        answers[i] = get_model_releases(models[i].model_version, stop);
      }));
    }
  }
  return answers;
}

// Group id and token come from the same Authorization, so they belong together.
UserV3::Releases UserV3::get_model_releases(const std::string& query, const std::stop_token& stop) {
  return with_auth(stop, [&](const Authorization& auth) {
    log.info("get_model_releases for group {}", auth.group_id);
    return request<ModelReleasesResponse>({ApiEndpoint::ModelReleases, {auth.group_id}, auth.access_token},
                                          ModelReleasesRequest{.query = query}, stop);
  });
}

}  // namespace talvo_sdk::user::v3
