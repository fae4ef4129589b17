// Keeps transfers away from OpenSSL while the process exits.
//
// OpenSSL takes itself apart in an exit handler, and a handshake after that crashes. Our threads still run then,
// and an SDK in a global variable has yet to post its last events. So a handler of ours comes first: it ends the
// transfers under TLS, and none begins afterwards.
#pragma once

namespace talvo_sdk::http {

class TlsGuard {
 public:
  // Called once, after OpenSSL has been initialised: exit handlers run in reverse order.
  static void install();

  // The exit waits for a guard that is needed, five seconds at most. Any other does nothing.
  explicit TlsGuard(bool is_needed);
  ~TlsGuard();
  TlsGuard(const TlsGuard&) = delete;
  TlsGuard& operator=(const TlsGuard&) = delete;

  // Whether a guard that is needed has to end, since the process exits. If it had to from the beginning,
  // OpenSSL may be gone already.
  bool has_to_end() const;

 private:
  const bool is_needed_;
  bool is_in_time_ = false;  // the exit waits for it
};

}  // namespace talvo_sdk::http
