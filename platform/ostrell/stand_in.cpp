// Takes the place of the closed client library. Every session connects at once and then halves the sound.
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

#include "ostrell/test_hooks.h"
#include "thread/thread.h"

namespace talvo::remote {
namespace {

// Hands out sessions that halve sound on the caller's thread, while a thread of each session
// delivers its reports in the order in which they were queued. A client notes in hooks that the
// whole process shares how a session was asked for, then opens it, which queues the two connection
// reports and starts the thread. The test functions find the newest session through the same hooks
// and put their reports into the same queue. Closing joins the thread, so a session must be opened
// before it is closed, and closed before it is released.
constexpr float kGain = 0.5F;

// Its thread delivers the reports one after the other.
class Session final : public IAudioProcessor {
 public:
  Session(IRemoteSDK::StateCallback on_state, IRemoteSDK::TextCallback on_transcript,
          IRemoteSDK::TextCallback on_language_route, IRemoteSDK::TextCallback on_speech_latency)
      : on_state_(std::move(on_state)),
        on_transcript_(std::move(on_transcript)),
        on_language_route_(std::move(on_language_route)),
        on_speech_latency_(std::move(on_speech_latency)) {}

  void Open() {
    ReportState(ProcessorState::Connecting, "");
    ReportState(ProcessorState::Connected, "");
    // Both reports wait in the queue already, so the thread finds them without being notified. It
    // has a bare pointer and doesn't keep the session alive.
    thread_ = platform::StartThread("OstrellSession", [this] { Deliver(); });
  }

  // Waits for a report that is under way. False when the session is closed already.
  bool Close() {
    {
      const std::lock_guard lock(mutex_);
      // A thread may be joined only once, so a second call stops here.
      if (closed_) return false;
      closed_ = true;
    }
    changed_.notify_one();
    // Joined without the mutex, which Deliver needs in order to see that the session is closed.
    pthread_join(thread_, nullptr);
    return true;
  }

  // Sound goes through unchanged unless the last state delivered is Connected: a sample of 0.8
  // comes back as 0.8 before that, and as 0.4 from then on.
  void Process(const std::vector<float>& in, std::vector<float>& out) override {
    out = in;
    if (GetState() != static_cast<int>(ProcessorState::Connected)) return;
    for (float& sample : out) sample *= kGain;
  }
  int GetState() override { return static_cast<int>(state_.load()); }
  int UpdateLanguageConfig(const LanguageConfig&) override { return 0; }

  void ReportState(ProcessorState state, std::string reason) {
    Post([this, state, reason = std::move(reason)] {
      // Set just before the callback, on the same thread, so that GetState gives the new state
      // inside it.
      state_ = state;
      on_state_(state, reason);
    });
  }
  void ReportTranscript(std::string text) { ReportText(on_transcript_, std::move(text)); }
  void ReportLanguageRoute(std::string text) { ReportText(on_language_route_, std::move(text)); }
  void ReportSpeechLatency(std::string text) { ReportText(on_speech_latency_, std::move(text)); }

 private:
  void ReportText(const IRemoteSDK::TextCallback& callback, std::string text) {
    // The reference is to a member, so it holds as long as the session whose queue has the report.
    Post([&callback, text = std::move(text)] { callback(text); });
  }

  void Post(std::function<void()> report) {
    {
      const std::lock_guard lock(mutex_);
      reports_.push_back(std::move(report));
    }
    changed_.notify_one();
  }

  void Deliver() {
    std::unique_lock lock(mutex_);
    while (true) {
      changed_.wait(lock, [this] { return closed_ || !reports_.empty(); });
      // Looked at before the queue: reports still waiting when the session closes are dropped, so
      // none of them runs after Close has returned.
      if (closed_) return;
      const std::function<void()> report = std::move(reports_.front());
      reports_.pop_front();
      // A callback may take long or cause another report. With the mutex held, Post would have to
      // wait for it, or lock up when called from it.
      lock.unlock();
      report();
      lock.lock();
    }
  }

  const IRemoteSDK::StateCallback on_state_;
  const IRemoteSDK::TextCallback on_transcript_, on_language_route_, on_speech_latency_;
  std::atomic<ProcessorState> state_ = ProcessorState::Connecting;
  // Guards reports_ and closed_.
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> reports_;
  bool closed_ = false;
  pthread_t thread_;
};

// What the test hooks look at.
struct Hooks {
  std::mutex mutex;
  AudioParams last_params;
  bool refuse_next = false;
  // Weak, so that the hooks don't keep a released session alive.
  std::weak_ptr<Session> newest;
};

Hooks& TestHooks() {
  static Hooks hooks;
  return hooks;
}

// Null when there has been no session or the newest is gone. Otherwise the shared pointer keeps it
// alive for the caller after the mutex is free.
std::shared_ptr<Session> NewestSession() {
  const std::lock_guard lock(TestHooks().mutex);
  return TestHooks().newest.lock();
}

class Client final : public IRemoteSDK {
 public:
  int Initialize(const SDKConfig&) override { return 0; }
  int Shutdown() override { return 0; }

  std::shared_ptr<IAudioProcessor> CreateAudioProcessor(AudioParams& params, int& result,
                                                        StateCallback on_state, TextCallback on_transcript,
                                                        TextCallback on_language_route,
                                                        TextCallback on_speech_latency) override {
    auto session = std::make_shared<Session>(std::move(on_state), std::move(on_transcript),
                                             std::move(on_language_route), std::move(on_speech_latency));
    {
      Hooks& hooks = TestHooks();
      const std::lock_guard lock(hooks.mutex);
      hooks.last_params = params;
      // Uses the refusal up, so it hits one session. That one doesn't become the newest: reports
      // still go to the one before it.
      result = std::exchange(hooks.refuse_next, false) ? 1 : 0;
      if (result != 0) return nullptr;
      hooks.newest = session;
    }
    session->Open();
    return session;
  }

  int DestroyAudioProcessor(const std::shared_ptr<IAudioProcessor>& processor) override {
    // The cast holds because a client hands out nothing but Sessions. Null stays null and gives 1,
    // as does a session that is closed already.
    const auto session = std::static_pointer_cast<Session>(processor);
    return session && session->Close() ? 0 : 1;
  }
};

}  // namespace

std::shared_ptr<IRemoteSDK> CreateRemoteSDK() {
  return std::make_shared<Client>();
}

namespace test {

AudioParams LastAudioParams() {
  const std::lock_guard lock(TestHooks().mutex);
  return TestHooks().last_params;
}

void RefuseNextSession() {
  const std::lock_guard lock(TestHooks().mutex);
  TestHooks().refuse_next = true;
}

void ReportState(ProcessorState state, std::string reason) {
  if (const auto session = NewestSession()) session->ReportState(state, std::move(reason));
}
void ReportTranscript(std::string text) {
  if (const auto session = NewestSession()) session->ReportTranscript(std::move(text));
}
void ReportLanguageRoute(std::string text) {
  if (const auto session = NewestSession()) session->ReportLanguageRoute(std::move(text));
}
void ReportSpeechLatency(std::string text) {
  if (const auto session = NewestSession()) session->ReportSpeechLatency(std::move(text));
}

}  // namespace test
}  // namespace talvo::remote
