// What the module is made of, in the order in which it is defined.
#pragma once

#include <nanobind/nanobind.h>

namespace talvo::python {

void DefineEnums(nanobind::module_& module);
void DefineGilSelftest(nanobind::module_& module);
void DefineAudioFrame(nanobind::module_& module);
void DefineRecords(nanobind::module_& module);
void DefineSdk(nanobind::module_& module);
void DefineAudioProcessor(nanobind::module_& module);

}  // namespace talvo::python
