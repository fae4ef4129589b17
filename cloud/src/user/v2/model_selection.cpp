// The choice of the agent's models: the service names up to three files, and a version of the application.
#include "user/v2/log.h"
#include "user/v2/user_v2.h"
#include "user/v2/user_v2_ref.h"

namespace talvo_sdk::user::v2 {
namespace {

using model_service::ModelSelection;
using model_service::ModelService;
using types::structs::ModelInfo;

// A packaged file of the kind stands in when the service names no model's file.
std::optional<ModelInfo> model_of(const ModelFileInfo& file, const std::vector<std::string>& packaged,
                                  const ModelService& files) {
  if (auto model = files.model_info_from_filename(file.file_name.value_or(""))) {
    model->download_url = file.download_url;
    model->expected_sha256 = file.sha256_hash;
    return model;
  }
  return packaged.empty() ? std::nullopt : files.model_info_from_filename(packaged.front());
}

ModelSelection selection_of(const ModelsUpdateInfo& named, const model_service::PackagedModelFiles& packaged,
                            const ModelService& files) {
  ModelSelection selection;
  for (auto model : {model_of(named.at, packaged.at, files), model_of(named.nc_in, packaged.ib_nc, files),
                     model_of(named.nc_out, packaged.ob_nc, files)}) {
    if (!model) continue;
    if (named.retention_limit >= 0)
      model->model_retentions_limit = static_cast<std::uint32_t>(named.retention_limit);
    selection.models.push_back(std::move(*model));
  }
  return selection;
}

types::structs::AutoUpdateEventData offer_of(const AppUpdateInfo& app) {
  return {.version = app.version.value_or(""),
          .download_preferences = {app.update_start_time, app.update_end_time,
                                   app.network_throttling_speed_in_kbps},
          .force_update_days = app.force_update,
          .download_url = app.download_url.value_or(""),
          .sha_256_hash = app.sha256_hash.value_or("")};
}

}  // namespace

Expected<ModelSelection, UserError> UserV2::select_models(const std::stop_token& stop) {
  const std::optional<UserV2Info> user = user_info();
  if (!user) return user_info_not_found();
  const auto in_use = model_service_.get_models_for_heartbeat();
  if (!in_use) return fail(in_use.error());

  const ApiCall call{.endpoint = V2Endpoint::AppVersionDetails,
                     .query = {{"loginId", user->login_id},
                               {"workspaceKey", user->workspace_key},
                               {"osType", system_info_->operating_system.name},
                               {"includeAppDetails", "true"},
                               {"atModel", in_use->at}}};
  const auto reply = api_.request<AppVersionDetailsResponse>(call, stop);
  if (!reply) return fail(reply.error());
  log.info("AppVersionDetails resp {}", json::debug(*reply));

  const auto packaged = model_service_.get_packaged_model_files();
  if (!packaged) return fail(packaged.error());
  return send_event(messaging::Messages::AutoUpdateEvent{offer_of(reply->app)}).map([&] {
    return selection_of(reply->models, *packaged, model_service_);
  });
}

}  // namespace talvo_sdk::user::v2
