// _talvo_module: the SDK for Python programs.
//
//   import os, _talvo_module as talvo
//   os.environ.update(TALVO_LOCAL_INFERENCING='1', TALVO_MODELS_DIR='/usr/share/bot/models')  # convert here
//   sdk = talvo.create_sdk(talvo.InitParams('/var/lib/bot/talvo'))
//   sdk.activate_api_key(key)
//   attributes = talvo.ProcessorAttributes(talvo.AudioAttributes(sampling_rate=16000, model_name='nc'))
//   with sdk.create_audio_processor(attributes) as processor:
//       converted = processor.process_frame(talvo.AudioFrame(samples)).samples
//
// Each part of the module is defined in a file of its own; this one puts them together.
#include <nanobind/nanobind.h>

#include <exception>
#include <thread>
#include <utility>

#include "callback.h"
#include "definitions.h"

namespace nb = nanobind;

namespace talvo::python {

// Calls the callable as the SDK's threads call theirs.
void DefineGilSelftest(nb::module_& module) {
  module.def("_gil_selftest", [](nb::callable callable) {
    const auto callback = wrap_gil<int>(std::move(callable));
    const GilReleased released;
    std::thread([&callback] { callback(42); }).join();
  });
}

namespace {

void Define(nb::module_ module) {
  nb::set_leak_warnings(false);  // daemon threads keep what they use
  module.attr("__doc__") = "Talvo SDK Python bindings";
  module.attr("__version__") = TALVO_VERSION;
  DefineEnums(module);
  DefineGilSelftest(module);
  DefineAudioFrame(module);
  DefineRecords(module);
  DefineSdk(module);
  DefineAudioProcessor(module);
  nb::module_::import_("atexit").attr("register")(nb::cpp_function(&EndCallbacks));
}

int Execute(PyObject* module) {
  nb::detail::init(NB_DOMAIN_STR);
  try {
    Define(nb::borrow<nb::module_>(module));
    return 0;
  } catch (nb::python_error& error) {
    error.restore();
    nb::chain_error(PyExc_ImportError, "Encountered an error while initializing the extension.");
  } catch (const std::exception& error) {
    PyErr_SetString(PyExc_ImportError, error.what());
  }
  return -1;
}

PyModuleDef_Slot slots[] = {{Py_mod_exec, reinterpret_cast<void*>(Execute)}, {0, nullptr}};

PyModuleDef definition = {
    .m_base = PyModuleDef_HEAD_INIT, .m_name = "_talvo_module", .m_size = 0, .m_slots = slots};

}  // namespace
}  // namespace talvo::python

NB_MODULE_IMPL(_talvo_module) {
  return PyModuleDef_Init(&talvo::python::definition);
}
