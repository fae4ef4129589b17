// The debug text of messages.
#include "messaging/messages.h"

#include "utils/json/json.h"

namespace talvo_sdk::messaging {

void write_debug(json::DebugText& out, const Messages& message) {
  std::visit([&out](const auto& content) { json::fields_of(content).write_debug(out); }, message.content);
}

}  // namespace talvo_sdk::messaging
