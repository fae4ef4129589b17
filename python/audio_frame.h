// Sound as Python hands it over and gets it back: an array of the caller, or a copy of what a processor
// returned. Both stay in place as long as the frame, which every view of the samples keeps alive.
#pragma once

#include <nanobind/nanobind.h>
#include <nanobind/ndarray.h>

#include <cstddef>
#include <span>
#include <vector>

#include "talvo/processor.h"

namespace talvo::python {

class PyAudioFrame {
 public:
  using Array = nanobind::ndarray<const float, nanobind::ndim<1>, nanobind::c_contig>;

  explicit PyAudioFrame(Array array);
  PyAudioFrame(const AudioFrame& converted, std::size_t channels);
  PyAudioFrame(PyAudioFrame&&) = default;

  // Of all channels.
  std::span<const float> Samples() const { return samples_; }
  // Their number, in the place where the readers of a buffer look for it.
  Py_ssize_t* Shape() { return &sample_count_; }
  // The length of an array, whose channels only a processor knows; of a processor's frame the samples per
  // channel.
  std::size_t FrameCount() const { return frame_count_; }

 private:
  Array array_;
  std::vector<float> converted_;
  std::span<const float> samples_;  // in one of the two
  Py_ssize_t sample_count_ = static_cast<Py_ssize_t>(samples_.size());
  std::size_t frame_count_;
};

}  // namespace talvo::python
