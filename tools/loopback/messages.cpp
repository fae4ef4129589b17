// Looking up headers, and the gate that holds replies back.
#include "loopback/messages.h"

#include <strings.h>

#include <algorithm>

namespace loopback {

std::optional<std::string> find_header(const Headers& headers, std::string_view name) {
  const std::string wanted(name);
  const auto found = std::ranges::find_if(
      headers, [&](const auto& line) { return strcasecmp(line.first.c_str(), wanted.c_str()) == 0; });
  return found == headers.end() ? std::nullopt : std::optional(found->second);
}

void Gate::open() {
  const std::lock_guard lock(state_->mutex);
  state_->is_open = true;
  state_->opened.notify_all();
}

void Gate::wait(std::stop_token stop, std::chrono::milliseconds at_most) const {
  std::unique_lock lock(state_->mutex);
  state_->opened.wait_for(lock, std::move(stop), at_most, [this] { return state_->is_open; });
}

}  // namespace loopback
