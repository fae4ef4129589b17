// The line: who is first in it may act, the others wait.
#include "user/service/session_turns.h"

namespace talvo_sdk::user {

SessionTurns::Turn::Turn(SessionTurns& turns, Kind kind, const std::stop_token& stop)
    : turns_(turns), kind_(kind), by_caller_(stop, RequestStop{stop_}) {
  std::unique_lock lock(turns_.mutex_);
  for (Turn* const earlier : turns_.line_) {
    if (kind == Logout && earlier->kind_ == Login) earlier->stop_.request_stop();
  }
  turns_.line_.push_back(this);
  in_front_ = turns_.moved_.wait(lock, stop_.get_token(), [this] { return turns_.line_.front() == this; });
}

SessionTurns::Turn::~Turn() {
  const std::lock_guard lock(turns_.mutex_);
  std::erase(turns_.line_, this);
  turns_.moved_.notify_all();
}

}  // namespace talvo_sdk::user
