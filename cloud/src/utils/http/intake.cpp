// The four types, and the limits of what they read.
#include "utils/http/intake.h"

#include <algorithm>
#include <chrono>

namespace talvo_sdk::http {
namespace {

using namespace std::chrono_literals;

// No reply of our services comes near the first. Of a refusal the beginning tells enough.
constexpr std::size_t kLargestBody = std::size_t{64} << 20;
constexpr std::size_t kLargestRefusal = std::size_t{64} << 10;

// Beyond these a new connection costs less than the rest of the reply.
constexpr std::size_t kLargestUnwantedBody = std::size_t{16} << 10;
constexpr auto kLongestWaitForIt = 500ms;

class WholeBody final : public Intake {
 public:
  bool take(std::string_view data) override {
    if (data.size() > kLargestBody - body_.size()) return false;
    body_ += data;
    return true;
  }
  std::string_view body() const override { return body_; }

 private:
  std::string body_;
};

class HeadOnly final : public Intake {
 public:
  bool take(std::string_view data) override {
    read_ += data.size();
    return true;
  }
  bool is_settled() const override { return true; }
  bool has_enough() const override {
    return read_ > kLargestUnwantedBody || std::chrono::steady_clock::now() - begin_ >= kLongestWaitForIt;
  }

 private:
  const std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
  std::size_t read_ = 0;
};

class Streamed final : public Intake {
 public:
  explicit Streamed(const Receiver& receiver) : receiver_(receiver) {}
  bool begin(const Head& head) override { return receiver_.on_head(head); }
  bool take(std::string_view data) override { return receiver_.on_chunk(data); }

 private:
  const Receiver& receiver_;
};

class Refusal final : public Intake {
 public:
  bool take(std::string_view data) override {
    const std::size_t room = kLargestRefusal - body_.size();
    body_ += data.substr(0, room);
    has_enough_ |= data.size() > room;
    return true;
  }
  bool is_settled() const override { return has_enough_; }
  bool has_enough() const override { return has_enough_; }
  std::string_view body() const override { return body_; }

 private:
  std::string body_;
  bool has_enough_ = false;
};

}  // namespace

std::unique_ptr<Intake> make_intake(int status, Wanted wanted) {
  const bool is_streamed = wanted.kind == Wanted::Stream;
  if (!is_success(status)) {
    // No receiver gets these, but libcurl tells only at a redirect's end where it leads.
    if (is_streamed && status >= 400) return std::make_unique<HeadOnly>();
    return std::make_unique<Refusal>();
  }
  if (is_streamed) return std::make_unique<Streamed>(*wanted.receiver);
  if (wanted.kind == Wanted::Status) return std::make_unique<HeadOnly>();
  return std::make_unique<WholeBody>();
}

}  // namespace talvo_sdk::http
