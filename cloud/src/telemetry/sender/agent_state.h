// The agent who is logged in, as far as events and their envelopes name them.
#pragma once

#include <mutex>
#include <optional>
#include <string>
#include <utility>

#include "telemetry/events/records.h"

namespace talvo_sdk::telemetry {

struct AgentState {
  std::string talvo_id;
  std::string agent_id;
  std::string team_id;
  std::string workspace_key;
  std::string login_id;
  std::string product_code;  // "AT" or "NC", as at the login
  ProductType model_type = ProductType::Unknown;
};

// A service writes it, and its senders read it. Any thread may use it.
class AgentSlot {
 public:
  std::optional<AgentState> get() const {
    const std::lock_guard lock(mutex_);
    return agent_;
  }

  void set(std::optional<AgentState> agent) {
    const std::lock_guard lock(mutex_);
    agent_ = std::move(agent);
  }

  // Without an agent it does nothing.
  void set_model_type(ProductType model_type) {
    const std::lock_guard lock(mutex_);
    if (agent_) agent_->model_type = model_type;
  }

 private:
  mutable std::mutex mutex_;
  std::optional<AgentState> agent_;
};

}  // namespace talvo_sdk::telemetry
