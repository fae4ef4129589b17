// The choice of the user's models: the account client makes it, the engine half hears of it, and then the
// missing files are fetched.
#include <algorithm>
#include <iterator>

#include "user/service/user_service.h"

namespace talvo_sdk::user {

// A selection takes a login's turn. So one runs at a time, and a logout stops it and waits for it: none starts
// downloads for a user who has gone.
UserService::Result UserService::fetch_selected_models(const std::stop_token& stop) {
  const SessionTurns::Turn turn(turns_, SessionTurns::Login, stop);
  if (!turn) return stopped();
  if (active_ == PortalVersion::None) return not_authenticated();
  const bool is_older = active_ == PortalVersion::Older;
  const auto selection =
      is_older ? older_client_.select_models(turn.stop_token()) : client_.select_models(turn.stop_token());
  if (!selection) return fail(selection.error());
  apply_selection(*selection, is_older ? older_client_.models() : client_.models());
  return {};
}

// The list is posted before any download starts, or a quick ModelReady could overtake it.
void UserService::apply_selection(const model_service::ModelSelection& selection,
                                  model_service::ModelService& models) const {
  models.set_selected_models(selection.models);
  models.set_download_throttle_speed(selection.speed_limit_in_kbps);
  models.set_download_time_window(selection.time_window);
  post(messaging::Messages::SelectedModels{{{selection.models}}});

  std::vector<types::structs::ModelInfo> missing;
  std::ranges::copy_if(selection.models, std::back_inserter(missing),
                       &types::structs::ModelInfo::is_download_required);
  if (!missing.empty()) models.schedule_model_download(missing);
}

}  // namespace talvo_sdk::user
