// The fields of the record that goes to the older account service.
#include "model_service/packaged_models.h"

#include "utils/json/json.h"

namespace talvo_sdk::model_service {

void PackagedModels::fields(json::Fields& f) {
  f.required("at", at);
  f.required("ncIn", nc_in);
  f.required("ncOut", nc_out);
}

}  // namespace talvo_sdk::model_service
