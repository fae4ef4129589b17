// talvo/talvo.h for code that also sees the cloud half, whose namespace has the name of a type in C: here
// that type is called talvo_sdk_handle.
#pragma once

#define talvo_sdk talvo_sdk_handle
#include "talvo/talvo.h"
#undef talvo_sdk
