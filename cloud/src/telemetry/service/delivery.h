// What all telemetry services of one SDK share: the threads of their workers, and their end.
//
// The SDK ends by one rule: store first, then one short deadline for all last deliveries.
//
//   delivery.begin_end();       // from now on no producer waits for the network
//   ...                         // the producers store their last events; the workers go on
//   delivery.finish(deadline);  // what hasn't left by then stays stored for the next run
//
// The workers have a runtime of their own, so that the stop of the SDK's runtime neither cuts off their
// requests nor refuses a new one. The Delivery outlives its services. Any thread may use it.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <stop_token>

#include "services/services.h"
#include "utils/tasks/runtime.h"

namespace talvo_sdk::telemetry {

// For the last deliveries of a logout or of the SDK's end, from all services together and whatever the servers do.
inline constexpr std::chrono::milliseconds kLongestDelivery{700};

class Delivery {
 public:
  // Starts no thread; each service does when it is initialised.
  explicit Delivery(services::ServiceTable services, tasks::RuntimeSettings settings = {});

  tasks::Clock& clock() const { return runtime_.clock(); }
  const services::ServiceTable& services() const { return services_; }

  void begin_end() { ending_.request_stop(); }
  bool is_ending() const { return ending_.stop_requested(); }
  std::stop_token ending_token() const { return ending_.get_token(); }

  // For an end that takes too long: no statement waits for a lock any more, and no event is stored. Whoever
  // opens the database hands it this token.
  void stop_storing() { storing_.request_stop(); }
  std::stop_token storing_token() const { return storing_.get_token(); }

  // When a service last kept an event in memory alone, because the database wasn't to be had. Such an event
  // can't wait for the next run.
  void note_storing_in_memory();
  tasks::Clock::Time last_storing_in_memory() const;

  // Waits until each running worker has tried to post all that its service has stored so far, but not beyond
  // the deadline.
  void await_workers(tasks::Clock::Time deadline);

  // Waits in that way, then cuts off all requests and joins the workers. Nothing is stored afterwards, but
  // for what a service still has in memory when it is destroyed.
  void finish(tasks::Clock::Time deadline);

 private:
  friend class Worker;
  void count_owing_workers(int change);

  const services::ServiceTable services_;
  std::stop_source ending_;
  std::stop_source storing_;

  mutable std::mutex mutex_;  // guards what follows
  std::condition_variable_any changed_;
  int owing_workers_ = 0;  // see worker.h
  tasks::Clock::Time last_storing_in_memory_;

  tasks::Runtime runtime_;
};

}  // namespace talvo_sdk::telemetry
