// What a host can ask of the SDK.
#include <cstdio>
#include <exception>
#include <utility>

#include "audio/remote/remote_sdk_wrapper.h"
#include "common/log.h"
#include "facade/sdk_impl.h"
#include "facade/services/services.h"

namespace talvo {
namespace {

using cloud_interop::from_cloud;
using cloud_interop::to_cloud;

// For calls that the host shouldn't have made in this state or on this thread. The message is what
// the host gets to see.
SdkResult BadRequest(const std::string& message) {
  return {false, SdkErrorType::BAD_REQUEST, message};
}

SdkResult Ended() {
  return {false, SdkErrorType::UNKNOWN_FAILURE, "The SDK has ended"};
}

// The event that tells of a failure.
template <typename Event>
Event Failed(const SdkResult& result) {
  // Works for events whose first part is an SdkResult; everything else in them keeps its default.
  return {result};
}

// This event has no room for an SdkResult, so the reason is lost and the host sees only feedback
// that failed.
template <>
FeedbackEventData Failed(const SdkResult&) {
  return {};
}

// What an operation returns in a forked child. Standard error has the reason too, since not every result has room
// for it, and the log's thread is in the parent.
template <typename Result>
Result FailedAfterFork() {
  constexpr const char* kReason = "The SDK was created in another process, before a fork";
  std::fprintf(stderr, "%s\n", kReason);
  // Results that can be made from an SdkResult carry the reason. The others, such as lists,
  // pointers, bool and void, come back empty, and then the line on standard error is the only
  // explanation.
  if constexpr (requires { Result{SdkResult()}; }) return {BadRequest(kReason)};
  return Result();
}

}  // namespace

// Keeps the SDK alive, and its exceptions from the host. An operation that fails here or comes too late
// returns its default result, which is always a failure.
template <typename Body>
auto SdkImpl::Call(const Body& body) noexcept {
  using Result = decltype(body());
  // Must come before the gate: another thread of the parent may have held the gate's mutex during
  // the fork, and in the child nobody would ever unlock it.
  if (!home_.IsThisOne()) return FailedAfterFork<Result>();
  try {
    // `inside` lives until the body has returned and its result is made, so Gate::Close waits for
    // the whole operation. When the gate is closed the body doesn't run, and control falls through
    // to the default result.
    if (const auto inside = gate_->Enter()) return body();
  } catch (const std::exception& error) {
    // Only what derives from std::exception is turned into a default result. Since the function is
    // noexcept, anything else would end the process.
    Log().error("SdkImpl: An operation failed: {}", error.what());
  }
  return Result();
}

// A refusal reaches the host like any other outcome.
template <typename Event>
void SdkImpl::Answer(const std::function<void(const Event&)>& callback, const Refusal& refusal) {
  // Without a refusal nothing is posted, for the outcome then comes as an event of the cloud half.
  // The event is copied into the posted function, but the callback is only referred to: pass one
  // that lives as long as the dispatcher, like those in params_.
  if (refusal && callback)
    dispatcher_.Post([&callback, event = Failed<Event>(*refusal)] { callback(event); });
}

// Two callbacks, of this SDK, another one or a processor, could wait for each other for ever.
SdkImpl::Refusal SdkImpl::RefuseToWait() const {
  // The loop thread is refused even outside a host's callback, since it would be waiting for work
  // that only it can do. The second check covers the threads of other SDKs and of processors,
  // which CallbackScope marks.
  if (dispatcher_.OnLoopThread()) return BadRequest("Synchronous call on the SDK thread");
  if (CallbackScope::Active()) return BadRequest("Synchronous call inside a callback");
  return std::nullopt;
}

// Waits until the body has run; in the SDK's own callbacks it runs at once.
SdkImpl::Refusal SdkImpl::RunOnSdkThread(const Dispatcher::Function& body) {
  // The loop thread skips RefuseToWait, which would turn it away. Any other thread has to pass
  // that check before it may block.
  if (Refusal refusal = dispatcher_.OnLoopThread() ? std::nullopt : RefuseToWait()) return refusal;
  // When the dispatcher doesn't run the body, whatever the body should have filled in still has
  // its initial value. So callers look at the refusal before they use their results.
  return dispatcher_.DispatchWait(body) ? Refusal() : Ended();
}

template <typename Event>
Event SdkImpl::Await(NextEvent<Event>& events, const std::function<Refusal()>& request) {
  // Checked before After(), where the caller might already block while another one has the turn.
  if (const Refusal refusal = RefuseToWait()) return Failed<Event>(*refusal);
  // The request runs inside After(), once the previous answer has been cleared. So an event that
  // arrives while the request is still being made counts as its answer. A refused request returns
  // its failure at once, because no event will follow.
  const std::optional<Event> event = events.After([&]() -> std::optional<Event> {
    if (const Refusal refusal = request()) return Failed<Event>(*refusal);
    return std::nullopt;
  });
  // There is no event only when End() came first, hence the message that the SDK has ended.
  return event ? *event : Failed<Event>(Ended());
}

// ---- Logins ----------------------------------------------------------------------------------------------

template <typename Request>
SdkImpl::Refusal SdkImpl::LogIn(const Request& request) {
  // Comes before the flush, so that a refused login leaves the current user's usage as it is.
  if (user_.IsActive()) return BadRequest("User is already activated");
  FlushRawUsage();  // the sound so far is not the new user's
  request();
  // No refusal means only that the request was made. Whether the login succeeded is told by its
  // event, or by what the request itself has stored.
  return std::nullopt;
}

template <typename Request>
void SdkImpl::LogInAsync(const Request& request) {
  // LogIn runs on the caller's thread and before this returns, so requests may capture the host's
  // arguments by reference.
  Call([&] { Answer(params_.events.activation_notify, LogIn(request)); });
}

template <typename Request>
ActivationEventData SdkImpl::LogInAndWait(const Request& request) {
  // Waits for the next activation event, whoever caused it. If a user is active already, the
  // refusal comes back as a failed event without any waiting.
  return Call([&] { return Await(activations_, [&] { return LogIn(request); }); });
}

void SdkImpl::CachedActivateUserAsync() {
  LogInAsync([&] { cloud_->cached_activate_user(); });
}

ActivationEventData SdkImpl::CachedActivateUser() {
  return LogInAndWait([&] { cloud_->cached_activate_user(); });
}

void SdkImpl::ActivateUserAsync(const std::string& group_id, const std::string& user_id, bool force) {
  LogInAsync([&] { cloud_->activate_user(group_id, user_id, force); });
}

ActivationEventData SdkImpl::ActivateUser(const std::string& group_id, const std::string& user_id,
                                          bool force) {
  return LogInAndWait([&] { cloud_->activate_user(group_id, user_id, force); });
}

void SdkImpl::AutoActivateUserAsync(bool force) {
  LogInAsync([&] { cloud_->auto_activate_user(force); });
}

ActivationEventData SdkImpl::AutoActivateUser(bool force) {
  return LogInAndWait([&] { cloud_->auto_activate_user(force); });
}

void SdkImpl::VerifyEmailPasscodeAsync(const std::string& passcode, bool force) {
  LogInAsync([&] { cloud_->verify_email_passcode(passcode, force); });
}

void SdkImpl::OAuth2Authenticate(const OAuth2Config& config) {
  LogInAsync([&] { cloud_->oauth2_authenticate(to_cloud(config)); });
}

// On the SDK thread, so that its outcome keeps its place among those of other logins and logouts.
SdkResult SdkImpl::ActivateApiKey(const std::string& api_key) {
  return Call([&] {
    SdkResult result;
    // The caller blocks until this has run, so capturing `result` and `api_key` by reference is
    // sound.
    const Refusal not_run = RunOnSdkThread([&] {
      const Refusal refusal = LogIn([&] {
        const ActivationEventDataInternal login = from_cloud(cloud_->activate_api_key(api_key));
        result = login.result;
        // Leaves only the request. LogIn still reports no refusal, and the cloud half's own error
        // is already in `result`.
        if (!login.result.success) return;
        BeginSession(login);
        // The cloud half starts a check by itself only after the logins that it reports.
        cloud_->request_model_check();
      });
      if (!refusal) return;
      Log().warn("SdkImpl::ActivateApiKey: {}", refusal->message);
      result = *refusal;
    });
    // There are three outcomes: the body never ran and not_run says why, LogIn refused, or the
    // cloud half answered. The last two are both in `result`.
    return not_run.value_or(result);
  });
}

SdkImpl::Refusal SdkImpl::LogOut() {
  // The cloud half is asked too: the news of the login may have been lost for want of memory.
  if (!user_.IsActive() && cloud_->get_portal_version() == 0) return BadRequest("User is not activated");
  FlushRawUsage();  // while it still counts for this user
  cloud_->deactivate_user();
  return std::nullopt;
}

void SdkImpl::DeactivateUserAsync() {
  Call([&] { Answer(params_.events.deactivation_notify, LogOut()); });
}

DeactivationEventData SdkImpl::DeactivateUser() {
  // A refusal from LogOut ends the wait at once. Otherwise the next deactivation event is the
  // answer.
  return Call([&] { return Await(deactivations_, [&] { return LogOut(); }); });
}

void SdkImpl::InstallerIdVerifyAsync(const std::string& installer_id) {
  Call([&] { cloud_->installer_id_verify(installer_id); });
}

void SdkImpl::SendEmailPasscodeAsync(const std::string& email) {
  Call([&] { cloud_->send_email_passcode(email); });
}

// Returns 0 when the call fails too, so a host can't tell that from a cloud half which reports 0.
std::uint8_t SdkImpl::GetPortalVersion() {
  return Call([&] { return cloud_->get_portal_version(); });
}

// ---- Sound -----------------------------------------------------------------------------------------------

std::unique_ptr<IAudioProcessor> SdkImpl::CreateAudioProcessor(const ProcessorAttributes& attributes) {
  ProcessorRefusal ignored;
  return CreateAudioProcessor(attributes, ignored);
}

std::unique_ptr<IAudioProcessor> SdkImpl::CreateAudioProcessor(const ProcessorAttributes& attributes,
                                                               ProcessorRefusal& refusal) {
  // Set before Call, which may return without running the body, in a forked child or after the
  // end. The caller then finds a null pointer together with kFailed.
  refusal = ProcessorRefusal::kFailed;
  return Call([&]() -> std::unique_ptr<IAudioProcessor> {
    // Has its own handlers since Call would only log: the reason of a ProcessorRefused must reach
    // the caller through `refusal`.
    try {
      AudioProcessorAttributes request = CheckProcessorRequest(attributes, user_, cloud_);
      // Only remote processing needs the servers to know the user. This has to be asked before the
      // next line moves the request away.
      if (request.IsRemote()) user_.IdentifyToServers();
      auto processor = processors_.Create(params_, std::move(request));
      // Only once Create has returned, so that an exception from it leaves a reason for the
      // failure in place.
      refusal = ProcessorRefusal::kNone;
      return processor;
    } catch (const ProcessorRefused& refused) {
      refusal = refused.reason;
      Log().error("CreateAudioProcessor: {}", refused.what());
    } catch (const std::exception& error) {
      Log().error("SdkImpl: CreateAudioProcessor failed: {}", error.what());
    }
    return nullptr;
  });
}

void SdkImpl::SetLtDisplayTranslationLatency(bool display) {
  Call([&] { RemoteSDKWrapper::GetInstance().SetLtDisplayTranslationLatency(display); });
}

// ---- The engine and the SDK's own devices -----------------------------------------------------------------

std::vector<AudioDevice> SdkImpl::GetAudioDevices() {
  // Asked on the caller's thread without a detour over the SDK thread, so this works inside
  // callbacks as well.
  return Call([&] { return services_->Audio().Devices().GetAudioDevices(); });
}

void SdkImpl::Synthesis(const SynthesisParams&) {
  Call([] { Log().warn("SdkImpl::Synthesis: Device Support is not enabled"); });
}

std::map<ModelType, std::string> SdkImpl::GetModelVersions() {
  return Call([&] {
    std::map<ModelType, std::string> versions;
    // The refusal is dropped, as a map has no room for it. Inside a callback of another SDK or a
    // processor the host therefore gets an empty map.
    RunOnSdkThread([&] { versions = services_->Engine().model_keys().GetModelVersions(); });
    return versions;
  });
}

// False may also mean that the question couldn't be asked, as in a callback of another SDK.
bool SdkImpl::IsRemoteInference() {
  return Call([&] {
    bool remote = false;
    RunOnSdkThread([&] { remote = services_->Engine().remote_feature().IsRemoteInference(); });
    return remote;
  });
}

SdkResult SdkImpl::StartSpeakerEnrollment(const std::string& device_id, VoicePersonalisationType type) {
  return Call([&] {
    // Begins as a success because Start returns only a reason against it, or nothing.
    SdkResult result{.success = true};
    const Refusal not_run = RunOnSdkThread([&] {
      if (const auto why_not = services_->SpeakerEnrolment().Start(device_id, type))
        result = BadRequest(*why_not);
    });
    return not_run.value_or(result);
  });
}

void SdkImpl::StopSpeakerEnrollment(VoicePersonalisationType type) {
  // Runs after this call has returned, so the type is captured by value; a reference to the
  // parameter would dangle. The same goes for the options in SetDebugOptions.
  Call([&] { dispatcher_.Post([this, type] { services_->SpeakerEnrolment().Stop(type); }); });
}

void SdkImpl::StopCallAsync() {
  Call([&] { dispatcher_.Post([this] { services_->Audio().Sessions().Calls().ForceEndCall(); }); });
}

void SdkImpl::SetDebugOptions(const std::map<std::string, std::string>& options) {
  Call([&] { dispatcher_.Post([this, options] { services_->SetDebugOptions(options); }); });
}

// ---- The user's data -------------------------------------------------------------------------------------

void SdkImpl::SubmitFeedbackAsync(bool satisfied, const std::string& description) {
  Call([&] { cloud_->submit_feedback(satisfied, description); });
}

FeedbackEventData SdkImpl::SubmitFeedback(bool satisfied, const std::string& description) {
  return Call([&] {
    return Await(feedbacks_, [&] {
      cloud_->submit_feedback(satisfied, description);
      // Nothing speaks against feedback at this point, so the empty refusal lets Await go on to
      // wait for the event.
      return Refusal();
    });
  });
}

void SdkImpl::UpdatePreference(const PreferenceUpdate& update) {
  // The conversion is part of the body, so that an exception from it, such as for want of memory,
  // is kept from the host too.
  Call([&] { cloud_->update_endpoint_preferences(to_cloud(update)); });
}

void SdkImpl::SubmitOnboardingFormAsync(const OnboardingForm& form) {
  Call([&] { cloud_->submit_onboarding_form(to_cloud(form)); });
}

void SdkImpl::GetCallListAsync(std::uint32_t page_size) {
  Call([&] { cloud_->get_call_list(page_size); });
}

void SdkImpl::GetCallInsightsAsync(const std::string& call_id) {
  Call([&] { cloud_->get_call_insights(call_id); });
}

void SdkImpl::UpdateCallInsightsAsync(const std::string& call_id, const UpdateCallInsightsData& changes) {
  Call([&] { cloud_->update_call_insights(call_id, to_cloud(changes)); });
}

// ---- The rest --------------------------------------------------------------------------------------------

std::string SdkImpl::GetVersion() {
  // Touches nothing of the object and so does without Call. It gives the same answer in a forked
  // child.
  return TALVO_VERSION;
}

void SdkImpl::SendTelemetryEvent(std::uint8_t event_type, const std::string& json) {
  Call([&] { cloud_->send_telemetry_event(event_type, json); });
}

std::string SdkImpl::GetProxyForURL(const std::string& url) {
  // An empty text is also what a failed call returns.
  return Call([&] { return cloud_->get_proxy_for_url(url); });
}

}  // namespace talvo
