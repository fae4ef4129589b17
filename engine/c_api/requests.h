// Makes the SDK's records out of those that a C host fills in. Null texts leave the default.
#pragma once

#include "c_api/talvo_c.h"
#include "talvo/init_params.h"
#include "talvo/processor.h"
#include "talvo/requests.h"

namespace talvo::c_api {

AppInitParams FromC(const talvo_init_params& from);
ProcessorAttributes FromC(const talvo_processor_attributes& from);
SynthesisParams FromC(const talvo_synthesis_params& from);

// What stands in them before the host fills them in: the defaults of C++.
talvo_init_params DefaultOf(const InitParams& from);
talvo_processor_attributes DefaultOf(const ProcessorAttributes& from);
talvo_synthesis_params DefaultOf(const SynthesisParams& from);

}  // namespace talvo::c_api
