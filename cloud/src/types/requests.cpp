// The fields of the onboarding form.
#include "types/requests.h"

#include <algorithm>

#include "utils/json/json.h"

namespace talvo_sdk::types::structs {

void OnboardingForm::fields(json::Fields& f) {
  f.required("firstName", first_name);
  f.required("lastName", last_name);
  f.required("organizationName", organization_name);
  f.required("designation", designation);
  f.required("headcountRange", headcount_range);
  f.required("industry", industry);
  f.required("interestedFeatures", interested_features);
}

void write_json(json::Writer& out, const OnboardingForm& form) {
  OnboardingForm sent = form;
  std::ranges::replace(sent.headcount_range, '-', '_');
  json::fields_of(sent).write(out);
}

}  // namespace talvo_sdk::types::structs
