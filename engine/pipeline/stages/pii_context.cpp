// Which turn is held, when its cycle runs, and which turns are its context.
#include "pipeline/stages/pii_context.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "common/log.h"

namespace talvo::pipeline {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::size_t kWordsForCycle = 10;  // past, held and future together
constexpr std::size_t kMaxPastWords = 30;
constexpr std::size_t kContextWordBudget = 50;  // the past gives way to keep the window within it
constexpr std::size_t kMaxPastEntries = 4;      // for each direction
constexpr std::size_t kMaxFutureEntries = 8;    // likewise

std::chrono::milliseconds Since(SteadyTime time) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - time);
}

}  // namespace

PiiContext::PiiContext(SharedModel<nn::IPIIRedaction> model, const QsiTiming& timing,
                       std::stop_token abandoned)
    : model_(std::move(model)), timing_(timing), abandoned_(std::move(abandoned)) {
  timer_thread_.emplace("TalvoQsiHoldTd", [this] { TimerLoop(); });
}

PiiContext::~PiiContext() {
  StopTimer();
}

// ---- Turns come and go -----------------------------------------------------------------------------------

void PiiContext::Queue(PendingEntry entry) {
  if (TryQueue(entry)) return;
  const std::lock_guard lock(cycle_mutex_);
  while (!abandoned_.stop_requested() && !TryQueue(entry)) RunCycle(true);
}

// Leaves the entry alone when another call's turn is in its way, or its queue is full.
bool PiiContext::TryQueue(PendingEntry& entry) {
  const std::lock_guard lock(state_mutex_);
  if (!current_ && !tag_in_cycle_) {
    current_ = Turn{std::move(entry), ++turns_queued_};
    hold_start_ = Clock::now();
    return true;
  }
  const std::string& held_call = current_ ? current_->entry_.frame_.tag_ : *tag_in_cycle_;
  std::deque<Turn>& future = future_[entry.outbound_];
  if (held_call != entry.frame_.tag_ || future.size() >= kMaxFutureEntries) return false;
  future.push_back({std::move(entry), ++turns_queued_});
  return true;
}

void PiiContext::NoteSpeechStart() {
  const std::lock_guard lock(state_mutex_);
  last_vad_start_ = Clock::now();
}

void PiiContext::Clear(const std::string& tag) {
  const auto is_meant = [&](const std::string& other) { return tag.empty() || other == tag; };
  const auto drop_if_meant = [&](const Turn& turn) {
    if (!is_meant(turn.entry_.frame_.tag_)) return false;
    turn.entry_.on_cleared_();
    return true;
  };
  const std::lock_guard lock(state_mutex_);
  for (auto& past : past_)
    std::erase_if(past, [&](const ContextEntry& entry) { return is_meant(entry.tag_); });
  if (current_ && drop_if_meant(*current_)) current_.reset();
  for (auto& future : future_) std::erase_if(future, drop_if_meant);
}

// ---- Cycles ----------------------------------------------------------------------------------------------

void PiiContext::RunDueCycles() {
  const std::unique_lock lock(cycle_mutex_, std::try_to_lock);
  while (lock && RunCycle(false)) {
  }
}

bool PiiContext::TryForceCycle() {
  const std::unique_lock lock(cycle_mutex_, std::try_to_lock);
  return lock && RunCycle(true);
}

// Whether a turn has left. The state isn't locked while the model runs, so turns go on arriving.
bool PiiContext::RunCycle(bool force) {
  std::optional<Cycle> cycle = BeginCycle(force);
  if (!cycle) return false;
  const std::string& unredacted = cycle->window_.held;
  RedactedWindow redacted = Redact(*model_, cycle->window_, abandoned_);
  // With no turn after it, the model may miss a number that it found when the turn was in another window.
  std::optional<std::string>& earlier = cycle->turn_.provisional_;
  if (earlier && cycle->window_.future.empty() &&
      CredentialLeakScore(unredacted, *earlier) < CredentialLeakScore(unredacted, redacted.held)) {
    redacted.held = std::move(*earlier);
  }
  EndCycle(*cycle, std::move(redacted.future));

  PendingEntry& entry = cycle->turn_.entry_;
  Log().debug("PiiContext: emitting tag:'{}' pii_hold_ms:{}", entry.frame_.tag_,
              Since(cycle->hold_start_).count());
  entry.frame_.text_ = std::move(redacted.held);
  entry.frame_.partial_ = false;
  entry.emit_(std::move(entry.frame_), unredacted);
  return true;
}

// Takes the held turn away, if its time has come.
std::optional<PiiContext::Cycle> PiiContext::BeginCycle(bool force) {
  const std::lock_guard lock(state_mutex_);
  if (!current_ || abandoned_.stop_requested()) return std::nullopt;
  const TextFrame& held = current_->entry_.frame_;
  const std::size_t future_words = FutureWords();
  const std::size_t pending_words = CountWords(held.text_) + future_words;
  std::size_t total_words = pending_words;
  for (const ContextEntry* entry : PastOf(held.tag_)) total_words += CountWords(entry->text_);
  if (!force && (future_words == 0 || total_words < kWordsForCycle)) return std::nullopt;

  Cycle cycle{.window_ = {.past = BuildContext(held.tag_, pending_words), .held = held.text_},
              .hold_start_ = hold_start_};
  for (const Turn* turn : CollectFutureEntryPtrs()) {
    cycle.window_.future.push_back(turn->entry_.frame_.text_);
    cycle.future_numbers_.push_back(turn->number_);
  }
  tag_in_cycle_ = held.tag_;
  cycle.turn_ = std::move(*current_);
  current_.reset();
  return cycle;
}

// The turn becomes the past, and the next one is held.
void PiiContext::EndCycle(const Cycle& cycle, std::vector<std::string> provisional) {
  const std::lock_guard lock(state_mutex_);
  for (std::size_t i = 0; i < provisional.size(); ++i) {
    for (auto& future : future_) {
      const auto turn = std::ranges::find(future, cycle.future_numbers_[i], &Turn::number_);
      if (turn != future.end() && !provisional[i].empty()) turn->provisional_ = std::move(provisional[i]);
    }
  }
  tag_in_cycle_.reset();
  HoldEarliestFuture();

  const PendingEntry& entry = cycle.turn_.entry_;
  std::deque<ContextEntry>& past = past_[entry.outbound_];
  past.push_back({entry.frame_.tag_, entry.frame_.text_, entry.frame_.start_time_});
  if (past.size() > kMaxPastEntries) past.pop_front();
}

// ---- Context ---------------------------------------------------------------------------------------------

std::size_t PiiContext::FutureWords() const {
  std::size_t words = 0;
  for (const auto& future : future_)
    for (const Turn& turn : future) words += CountWords(turn.entry_.frame_.text_);
  return words;
}

// The oldest first.
std::vector<const PiiContext::ContextEntry*> PiiContext::PastOf(const std::string& tag) const {
  std::vector<const ContextEntry*> entries;
  for (const auto& past : past_)
    for (const ContextEntry& entry : past)
      if (entry.tag_ == tag) entries.push_back(&entry);
  std::ranges::stable_sort(entries, {}, &ContextEntry::start_time_);
  return entries;
}

// As many of the call's latest turns as fit beside the other words of the window, but at least one.
std::vector<std::string> PiiContext::BuildContext(const std::string& tag, std::size_t other_words) const {
  const std::size_t budget =
      std::min(kMaxPastWords, kContextWordBudget - std::min(other_words, kContextWordBudget));
  const std::vector<const ContextEntry*> past = PastOf(tag);
  std::vector<std::string> texts;
  std::size_t words = 0;
  for (auto entry = past.rbegin(); entry != past.rend(); ++entry) {
    words += CountWords((*entry)->text_);
    if (words > budget && !texts.empty()) break;
    texts.insert(texts.begin(), (*entry)->text_);
  }
  return texts;
}

// In the order in which they will be held.
std::vector<PiiContext::Turn*> PiiContext::CollectFutureEntryPtrs() {
  std::vector<Turn*> turns;
  for (auto& future : future_)
    for (Turn& turn : future) turns.push_back(&turn);
  std::ranges::sort(turns, {}, &Turn::Rank);
  return turns;
}

void PiiContext::HoldEarliestFuture() {
  const Turn* earliest = nullptr;
  for (const auto& future : future_)
    for (const Turn& turn : future)
      if (!earliest || turn.Rank() < earliest->Rank()) earliest = &turn;
  if (!earliest) return;
  std::deque<Turn>& future = future_[earliest->entry_.outbound_];
  const auto place = std::ranges::find(future, earliest->number_, &Turn::number_);
  current_ = std::move(*place);
  future.erase(place);
  hold_start_ = Clock::now();
}

// ---- The timer -------------------------------------------------------------------------------------------

void PiiContext::StopTimer() {
  {
    const std::lock_guard lock(timer_mutex_);
    stop_ = true;
  }
  timer_cv_.notify_all();
  timer_thread_.reset();
}

void PiiContext::TimerLoop() {
  std::unique_lock lock(timer_mutex_);
  while (!timer_cv_.wait_for(lock, timing_.tick, [this] { return stop_; })) {
    lock.unlock();
    try {
      ForceCycleIfOverdue();
    } catch (const std::exception& error) {
      Log().error("PiiContext timer: {}", error.what());
    }
    lock.lock();
  }
}

// While another thread runs cycles, the held turn is about to change anyway.
void PiiContext::ForceCycleIfOverdue() {
  std::unique_lock state(state_mutex_);
  const std::chrono::milliseconds hold = Since(hold_start_), quiet = Since(last_vad_start_);
  if (!current_ || hold < timing_.hold || quiet < timing_.quiet) return;
  Log().debug("PiiContext timer: hold={} ms vad_quiet={} ms, forcing cycle tag:'{}'", hold.count(),
              quiet.count(), current_->entry_.frame_.tag_);
  state.unlock();
  TryForceCycle();
}

}  // namespace talvo::pipeline
