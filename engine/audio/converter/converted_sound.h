// Converted sound on its way from the worker to the audio thread, and when it is heard.
//
//   if (!sound.Push(block)) ++drops;  // the worker
//   if (sound.Pop(out)) Play(out);    // the audio thread
//
// When either side stalls, the audio thread finds nothing for a while, and all that follows is so much later.
// Speech is never cut to make up for that. Pauses are: while more lies here than the next stall is likely to
// need (stall_memory.h), Push leaves out what is quiet beside the speech around it.
#pragma once

#include <atomic>
#include <cstddef>
#include <span>

#include "audio/converter/pause_finder.h"
#include "audio/converter/stall_memory.h"
#include "samples/ring.h"

namespace talvo {

class ConvertedSound {
 public:
  // Makes room for as much as `ms` last, and forgets all that was there. Only while no other thread uses it.
  void Restart(int ms, int rate);

  // False when there is no room; nothing is taken then. What is left of the block is undefined.
  bool Push(std::span<float> block);
  // Fills `out`. When there isn't enough yet, the result is false and nothing is taken.
  bool Pop(std::span<float> out);
  // Forgets what is here. The audio thread calls this, too.
  void Drop();

 private:
  std::span<float> LeaveOutPauses(std::span<float> block, std::size_t most);
  void Miss(std::size_t count);
  void Watch(std::size_t count);
  void WatchAnew();

  int rate_ = 0;
  SPSCRingBuffer<float> ring_;

  // The worker's.
  PauseFinder pauses_;

  // Both count the samples since Restart: how many have been left out, and how many could have been without
  // anybody noticing. The first is the worker's, the second the audio thread's.
  std::atomic<std::size_t> left_out_ = 0;
  std::atomic<std::size_t> unneeded_ = 0;

  // The audio thread's. It has asked for `missed_` samples in vain since Restart.
  std::size_t missed_ = 0;
  StallMemory stalls_;
  // While the last `watched_` samples were asked for, at most a second.
  std::ptrdiff_t least_lead_ = 0;
  std::size_t longest_frame_ = 0;
  std::size_t watched_ = 0;
  // Samples that are still to stay away since the ring ran dry.
  std::size_t gap_left_ = 0;
};

}  // namespace talvo
