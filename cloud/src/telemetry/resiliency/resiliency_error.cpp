// The texts of the retry stores' errors.
#include "telemetry/resiliency/resiliency_error.h"

#include <fmt/format.h>

#include <string_view>

#include "utils/json/json.h"

namespace talvo_sdk::telemetry {
namespace {

// Formats for the error's two texts.
struct Forms {
  // `{:?}` quotes and escapes a string, `{}` puts it in as it is, and a doubled brace stands for
  // one brace.
  std::string_view debug, text;
};

// In the order of the enumeration.
constexpr Forms kForms[] = {
    {"StorageError({:?})", "Storage operation failed: {}"},
    {"EventNotFound({:?})", "Event not found with id: {}"},
    {"InvalidStatusTransition {{ from: {:?}, to: {:?} }}", "Invalid event status transition from {} to {}"},
    {"RetryLimitExceeded({:?})", "Retry limit exceeded for event: {}"},
    {"RateLimitEnforced {{ retry_after_seconds: {} }}", "Rate limit enforced, retry after: {} seconds"},
    {"SerializationError({:?})", "Serialization error: {}"},
    {"EncryptionError({:?})", "Encryption error: {}"},
    {"DecryptionError({:?})", "Decryption error: {}"},
    {"ConfigurationError({:?})", "Configuration error: {}"},
    {"InvalidStateError({:?})", "Invalid state error: {}"},
};

}  // namespace

std::string ResiliencyError::text() const {
  // The kind is the index, so a kind added without its own line in `kForms` would take another's
  // text or read past the end. `to` goes to every format; those with one placeholder ignore it.
  return fmt::format(fmt::runtime(kForms[kind].text), detail, to);
}

void write_debug(json::DebugText& out, const ResiliencyError& error) {
  // Appends, so what the caller has written stays: EventNotFound with the detail a1 adds
  // EventNotFound("a1").
  out.text += fmt::format(fmt::runtime(kForms[error.kind].debug), error.detail, error.to);
}

}  // namespace talvo_sdk::telemetry
