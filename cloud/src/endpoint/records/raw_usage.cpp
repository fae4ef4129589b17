// The reader of usage reports.
#include "endpoint/records/raw_usage.h"

#include <utility>

#include "endpoint/state/report.h"

namespace talvo_sdk::endpoint {
namespace {

Unexpected<EndpointError> unreadable(std::string reason) {
  // The braces fill the error in place: the kind first, then the text, which is moved on to spare
  // a copy.
  return fail({EndpointError::SerializationError, std::move(reason)});
}

}  // namespace

// The order here is also that of a stream sent as an array: ["t","f","p","at",10] fills the fields
// by position, so moving a line changes what such a report means.
void RawStreamUsage::fields(json::Fields& f) {
  f.required("streamId", stream_id);
  f.defaulted("featureKey", feature_key);
  f.defaulted("parentFeatureKey", parent_feature_key);
  f.required("modelType", model_type);
  f.required("durationUs", duration_us);
  // Five values make a full array, and ended stays false. With four, durationUs is missing and the
  // stream is refused.
  f.array_may_end_here();
  f.defaulted("ended", ended);
}

Expected<std::vector<RawStreamUsage>, EndpointError> parse_raw_usage(std::string_view text) {
  json::Document report(text);
  if (report.error()) return unreadable("Failed to parse raw usage JSON: " + report.error()->text);
  const auto usage = find_member(report.root(), "usage");
  if (!usage) return unreadable("Missing 'usage' field in RawUsageEvent");
  const auto streams = find_member(*usage, "streams");
  if (!streams) return unreadable("Missing 'streams' field in RawUsageEvent usage");

  std::vector<RawStreamUsage> batch;
  json::read_json(*streams, batch);
  // read_json leaves its error in the document, so this check must come before the batch is handed
  // out.
  if (report.error()) return unreadable("Failed to deserialize raw usage streams: " + report.error()->text);
  return batch;
}

}  // namespace talvo_sdk::endpoint
