// Keeps logins and logouts apart. They stand in one line, and whoever is in front may change the session:
//
//   const SessionTurns::Turn turn(turns_, SessionTurns::Login, stop);  // waits
//   if (!turn) return stopped();
//   log_in(turn.stop_token());
//
// A logout stops every login that came before it, and so has its turn soon. A login that comes later waits
// until the logout is over.
#pragma once

#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <stop_token>
#include <vector>

namespace talvo_sdk::user {

class SessionTurns {
 public:
  enum Kind : std::uint8_t { Login, Logout };

  // The turn is over with the life of this object.
  class Turn {
   public:
    Turn(SessionTurns& turns, Kind kind, const std::stop_token& stop);
    ~Turn();
    Turn(const Turn&) = delete;

    // False when the stop came before the turn.
    explicit operator bool() const { return in_front_; }

    // Fires with the caller's, that of a login also when a logout comes.
    std::stop_token stop_token() const { return stop_.get_token(); }

   private:
    struct RequestStop {
      std::stop_source stop;
      void operator()() { stop.request_stop(); }
    };

    SessionTurns& turns_;
    const Kind kind_;
    std::stop_source stop_;
    const std::stop_callback<RequestStop> by_caller_;
    bool in_front_ = false;
  };

 private:
  std::mutex mutex_;
  std::condition_variable_any moved_;
  std::vector<Turn*> line_;
};

}  // namespace talvo_sdk::user
