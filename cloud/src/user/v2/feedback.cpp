// Feedback, whose archive of logs travels inside the JSON.
#include <fstream>

#include "user/v2/records/requests.h"
#include "user/v2/user_v2.h"
#include "utils/text/base64.h"
#include "utils/text/uuid.h"

namespace talvo_sdk::user::v2 {

Expected<bool, UserError> UserV2::submit_feedback(const AuthInfo& auth, bool sentiment,
                                                  const std::string& description,
                                                  const std::filesystem::path& archive,
                                                  const std::stop_token& stop) const {
  std::error_code error;
  const std::uintmax_t size = std::filesystem::file_size(archive, error);
  std::string bytes(error ? 0 : size, '\0');
  if (error || !std::ifstream(archive, std::ios::binary).read(bytes.data(), std::ssize(bytes))) {
    return fail({UserError::Io, "Failed to read " + archive.native()});
  }
  const UserFeedbackRequest body{
      .login_id = auth.login_id,
      .feedback_detail = {.workspace_id = auth.workspace_id,
                          .agent_id = auth.agent_id,
                          .app_version = system_info_->app_version.to_string(),
                          .description = description,
                          .sentiment_type = sentiment ? "Positive" : "Negative",
                          .attachment_name = archive.filename(),
                          .talvo_unique_id = text::new_uuid(),
                          .created_at_utc = times::Instant::from(runtime_.clock().wall_now()),
                          .attachment = text::base64_encode(bytes)}};
  return api_.request<bool>(auth.call(V2Endpoint::Feedback), stop, body);
}

}  // namespace talvo_sdk::user::v2
