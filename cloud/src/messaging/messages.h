// What is told to the actor. Most messages are outcomes and news that it passes on to the engine half, in the
// order in which they were posted (queue.h).
//
//   sender.post(Messages::Deactivate{data});
//   std::visit(handler, std::move(message.content));  // in the actor
//   json::debug(message);                             // Deactivate { data: ... }, without secrets
#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <utility>
#include <variant>

#include "types/calls.h"
#include "types/events.h"
#include "types/models.h"
#include "types/user_error.h"

namespace talvo_sdk::json {
struct DebugText;
}

namespace talvo_sdk::messaging {

struct Messages {
  template <typename Record>
  struct Data {
    Record data;

    void fields(auto& f) { f.debug_only("data", data); }
  };

  // ---- Passed on to the engine half

  struct InstallerIdVerify : Data<types::structs::InstallerIdVerifyEventData> {};
  struct Activate : Data<types::structs::ActivationEventData> {};
  struct EmailPasscode : Data<types::structs::SendPasscodeEventData> {};
  struct Deactivate : Data<types::structs::DeactivationEventData> {};
  struct HeartBeat : Data<types::structs::HeartbeatEventData> {};
  struct HealthCheck : Data<types::structs::HealthCheckEventData> {};
  struct Feedback : Data<types::structs::FeedbackEventData> {};
  struct Onboarding : Data<types::structs::OnboardingEventData> {};
  struct AutoUpdateEvent : Data<types::structs::AutoUpdateEventData> {};
  struct ModelReady : Data<types::structs::ModelInfo> {};
  struct SelectedModels : Data<types::structs::SelectedModelsEventData> {};
  struct CallList : Data<types::structs::CallListEventData> {};
  struct CallInsights : Data<types::structs::CallInsightsEventData> {};
  struct CallInsightsUpdate {
    std::string call_id;
    std::optional<types::structs::InsightsData> data;  // none: the update has failed

    void fields(auto& f) {
      f.debug_only("call_id", call_id);
      f.debug_only("data", data);
    }
  };

  // ---- For the actor itself

  // The session can't go on. The actor logs the user out and gives the host this reason.
  struct ShouldDeactivate {
    user::UserError error;

    void fields(auto& f) { f.debug_only("error", error); }
  };
  struct ModelDownloadStarted {
    std::string file_name;

    void fields(auto& f) { f.debug_only("file_name", file_name); }
  };
  struct ModelDownloadFailed {
    std::string file_name;
    std::string error;
    bool needs_new_link = false;  // its link may have expired: the releases are asked for once more

    void fields(auto& f) {
      f.debug_only("file_name", file_name);
      f.debug_only("error", error);
      f.debug_only("needs_new_link", needs_new_link);
    }
  };
  // With what the dashboard service knows the user from now on; none after a logout.
  struct PortalAuthUpdate {
    std::optional<types::structs::PortalAuth> auth;

    void fields(auto& f) { f.debug_only("auth", auth); }
  };
  // The SDK ends: the last message.
  struct Shutdown {
    void fields(auto&) {}
  };

  // ---- From the engine half. Their JSON may hold what was said in a call.

  struct TelemetryEvent {
    types::enums::TelemetryEventType event_type;
    std::string json;

    void fields(auto& f) {
      f.debug_only("event_type", event_type);
      f.debug_only("json", json).shown_as_length();
    }
  };
  struct TranscriptPublish {
    std::string json;

    void fields(auto& f) { f.debug_only("json", json).shown_as_length(); }
  };
  // Speech intelligence has worked through all sound of the call.
  struct QSIDrainEvent {
    std::string call_id;

    void fields(auto& f) { f.debug_only("call_id", call_id); }
  };

  using Content =
      std::variant<InstallerIdVerify, Activate, EmailPasscode, ShouldDeactivate, Deactivate, HeartBeat,
                   HealthCheck, Feedback, Onboarding, AutoUpdateEvent, Shutdown, ModelReady,
                   ModelDownloadStarted, ModelDownloadFailed, SelectedModels, CallList, CallInsights,
                   CallInsightsUpdate, PortalAuthUpdate, TelemetryEvent, TranscriptPublish, QSIDrainEvent>;

  template <typename T>
  requires std::constructible_from<Content, T> Messages(T content) : content(std::move(content)) {}

  Content content;
};

void write_debug(json::DebugText& out, const Messages& message);

}  // namespace talvo_sdk::messaging
