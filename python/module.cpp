// The Python module `_talvo_module`.
#include <nanobind/nanobind.h>

#include "talvo/talvo.h"

NB_MODULE(_talvo_module, module) {
  module.def("status_message", &talvo_status_message, nanobind::arg("status"));
}
