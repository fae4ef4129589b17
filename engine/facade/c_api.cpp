// The C interface: each function translates to the C++ interface and back.
#include "talvo/talvo.h"

const char* talvo_status_message(int status) {
  switch (status) {
    case 0:
      return "OK";
    case 1:
      return "invalid argument";
    case 2:
      return "SDK not activated";
    case 3:
      return "model not entitled";
    case 4:
      return "out of memory";
    case 5:
      return "internal error";
    default:
      return "unknown status";
  }
}
