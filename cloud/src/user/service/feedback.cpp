// Feedback: the user's words go to their account service together with an archive of the logs.
//
// The user is looked up first. Another one who logs in while the logs are packed has no part in this.
#include "user/service/log_zipper.h"
#include "user/service/user_service.h"

namespace talvo_sdk::user {

using types::structs::FeedbackEventData;

UserService::Result UserService::submit_feedback(bool sentiment, const std::string& description,
                                                 const std::string& logs_dir, const std::stop_token& stop) {
  const Feedback feedback{sentiment, description, logs_dir};
  const PortalVersion active = active_;
  Accepted accepted = not_authenticated();
  if (active == PortalVersion::Current) accepted = send_to_current(feedback, stop);
  if (active == PortalVersion::Older) accepted = send_to_older(feedback, stop);
  post(messaging::Messages::Feedback{{{.success = accepted.value_or(false)}}});
  if (!accepted) return fail(accepted.error());
  if (!*accepted) return fail({UserError::UnknownError, "Feedback refused"});
  return {};
}

UserService::Accepted UserService::send_to_current(const Feedback& feedback, const std::stop_token& stop) {
  return client_.with_auth(stop, [&](const v3::Authorization& auth) {
    return with_archive(feedback, stop, [&](const std::filesystem::path& archive) {
      const http::MultipartForm form{.texts = {{"sentiment", feedback.sentiment ? "true" : "false"},
                                               {"description", feedback.description}},
                                     .files = {{"file", archive}}};
      const v3::ApiCall call{v3::ApiEndpoint::Feedback, {auth.group_id, auth.endpoint_id}, auth.access_token};
      return client_.request<FeedbackEventData>(call, form, stop).map([](auto reply) {
        return reply.success;
      });
    });
  });
}

UserService::Accepted UserService::send_to_older(const Feedback& feedback, const std::stop_token& stop) {
  return older_client_.get_auth_info(stop).and_then([&](const v2::AuthInfo& auth) {
    return with_archive(feedback, stop, [&](const std::filesystem::path& archive) {
      return older_client_.submit_feedback(auth, feedback.sentiment, feedback.description, archive, stop);
    });
  });
}

// The archive exists only while it is sent.
UserService::Accepted UserService::with_archive(
    const Feedback& feedback, const std::stop_token& stop,
    const std::function<Accepted(const std::filesystem::path&)>& send) const {
  const log_zipper::PrivateDirectory directory;
  return log_zipper::prepare_feedback_zip(*system_info_, feedback.logs_dir, directory.path(),
                                          clock_.wall_now(), stop)
      .and_then(send);
}

}  // namespace talvo_sdk::user
