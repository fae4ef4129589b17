// Why a retry store, or a pass over it, has failed.
#pragma once

#include <cstdint>
#include <string>

namespace talvo_sdk::json {
struct DebugText;
}

namespace talvo_sdk::telemetry {

struct ResiliencyError {
  enum Kind : std::uint8_t {
    StorageError,
    EventNotFound,            // the detail is the event's id
    InvalidStatusTransition,  // the status that it has
    RetryLimitExceeded,       // the event's id
    RateLimitEnforced,        // the seconds to wait
    SerializationError,
    EncryptionError,
    DecryptionError,
    ConfigurationError,
    InvalidStateError,
  };

  // "Storage operation failed: Failed to store event: Database error: database is locked"
  std::string text() const;

  Kind kind;
  std::string detail;
  std::string to = {};  // of an InvalidStatusTransition: the status that was asked for
};

void write_debug(json::DebugText& out, const ResiliencyError& error);

}  // namespace talvo_sdk::telemetry
