// Makes the samples readable in place, as a buffer of floats.
#include "audio_frame.h"

#include <cstdint>
#include <utility>

#include "definitions.h"
#include "gil.h"

namespace nb = nanobind;

namespace talvo::python {

// An array from Python. Its own library converts it, and may let go of the interpreter's lock meanwhile: the
// interpreter has to wait for that before it ends.
struct ArrayArgument : PyAudioFrame::Array {};

}  // namespace talvo::python

// Converts as the caster of the plain array does, but under a GilHeld, so that EndGil() waits for
// a conversion that is under way. The constructor of AudioFrame takes an ArrayArgument for this
// reason alone.
template <>
struct nb::detail::type_caster<talvo::python::ArrayArgument> {
  using Caster = make_caster<talvo::python::PyAudioFrame::Array>;
  NB_TYPE_CASTER(talvo::python::ArrayArgument, Caster::Name)

  bool from_python(handle source, std::uint8_t flags, cleanup_list* cleanup) noexcept {
    const talvo::python::GilHeld held;
    // The temporary gives up the interpreter's lock, and its destructor waits before taking it
    // back. On the thread that called EndGil() it doesn't wait, and the conversion goes on.
    if (!held) talvo::python::GilReleased();  // stands still in the end
    // Declared after held, so that it goes first and lets go of what it still has while the border
    // is held.
    Caster caster;
    if (!caster.from_python(source, flags, cleanup)) return false;
    value = {std::move(caster.value)};
    return true;
  }
};

namespace talvo::python {

// Members are initialized in the order of their declaration, so array_ already has the array when
// samples_ and frame_count_ ask it; the parameter is empty by then. With the channels unknown,
// frame_count_ is the number of all samples.
PyAudioFrame::PyAudioFrame(Array array)
    : array_(std::move(array)), samples_(array_.data(), array_.size()), frame_count_(array_.size()) {
  // A span over another device's memory could be made above, but not read; nothing has read it
  // yet.
  if (array_.device_type() != nb::device::cpu::value)
    throw nb::type_error("the samples are not in the main memory");
}

// Copies all channels: 160 frames of 2 channels are 320 floats. The span points into the frame's
// own vector, whose buffer stays where it is when the frame is moved.
PyAudioFrame::PyAudioFrame(const AudioFrame& converted, std::size_t channels)
    : converted_(converted.samples, converted.samples + converted.frame_count * channels),
      samples_(converted_),
      frame_count_(converted.frame_count) {}

namespace {

// The samples as floats: memoryview(frame), numpy.asarray(frame).
int GetBuffer(PyObject* self, Py_buffer* view, int flags) {
  // An empty span may have a null pointer; readers get this address with a length of 0 instead.
  static const float nothing = 0;
  // Python can create the object without running its __init__, and then there is no PyAudioFrame
  // to read.
  if (!nb::inst_ready(self)) {
    PyErr_SetString(PyExc_BufferError, "the frame has no samples yet");
    return -1;
  }
  PyAudioFrame& frame = *nb::inst_ptr<PyAudioFrame>(self);
  const std::span<const float> samples = frame.Samples();
  void* const data = const_cast<float*>(samples.empty() ? &nothing : samples.data());
  // Fills in a view of plain bytes and takes the reference to self that keeps the frame alive.
  // Whoever asks for a writable buffer is refused here.
  if (PyBuffer_FillInfo(view, self, data, static_cast<Py_ssize_t>(samples.size_bytes()), /*readonly=*/1,
                        flags) != 0)
    return -1;
  // Three samples change from 12 items of 1 byte to 3 items of 4 bytes. The strides, if asked for,
  // point at itemsize and so follow it. A reader that didn't ask for format and shape keeps the
  // view of bytes.
  if (view->format && view->shape) {  // so far they tell of bytes
    view->format = const_cast<char*>("f");
    view->itemsize = sizeof(float);
    view->shape = frame.Shape();
  }
  return 0;
}

PyType_Slot slots[] = {{Py_bf_getbuffer, reinterpret_cast<void*>(GetBuffer)}, {0, nullptr}};

// The memoryview asks GetBuffer for its contents, so this property and memoryview(frame) show the
// same memory.
nb::object GetSamples(nb::handle_t<PyAudioFrame> self) {
  return nb::steal(PyMemoryView_FromObject(self.ptr()));
}

}  // namespace

void DefineAudioFrame(nb::module_& module) {
  nb::class_<PyAudioFrame>(module, "AudioFrame", nb::type_slots(slots),
                           "A chunk of interleaved PCM audio, used for both processor input and processed "
                           "output.\n\nThe sample rate and channel count are fixed for the whole session by "
                           "the AudioAttributes passed to create_audio_processor. A frame refers to the "
                           "array that it was made from; one that process_frame returns has a copy.")
      .def(nb::init<ArrayArgument>(), nb::arg("samples"),
           "Take the samples from a NumPy array or any other buffer: floats in the range -1 to 1. Numbers of "
           "another type are converted one by one and not scaled, so divide 16-bit integers by 32768 first.")
      .def_prop_ro("frame_count", &PyAudioFrame::FrameCount,
                   "Number of frames (samples per channel) available at samples.")
      .def_prop_ro("samples", &GetSamples,
                   "Interleaved IEEE float32 PCM (input and processed output), at the session's configured "
                   "sample rate and channel count. Exposed as a zero-copy float32 memoryview, which keeps "
                   "the frame alive.");
}

}  // namespace talvo::python
