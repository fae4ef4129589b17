// One table tells what each feature switches off.
#include "endpoint/state/exclusivity.h"

#include <array>

namespace talvo_sdk::endpoint {
namespace {

// Enabled and Engaged are kinds of update whose kField points to their member of the state, and a
// default-made update means off. The two checks are independent, since a feature may be engaged
// without being enabled: then only the second update is added.
template <typename Enabled, typename Engaged>
void switch_off(const EndpointState& state, std::vector<StateUpdate>& updates) {
  if ((state.*Enabled::kField).state) updates.emplace_back(Enabled());
  if (state.*Engaged::kField) updates.emplace_back(Engaged());
}

using SwitchOff = void (*)(const EndpointState&, std::vector<StateUpdate>&);

// Each instance becomes a plain function pointer, so that features of different types fit into one
// table. Inbound AT has none, as no rule switches it off.
constexpr SwitchOff kAt = switch_off<AtEnabledStatusChanged, AtEngagedStatusChanged>;
constexpr SwitchOff kNc = switch_off<NcEnabledStatusChanged, NcEngagedStatusChanged>;
constexpr SwitchOff kSe = switch_off<SeEnabledStatusChanged, SeEngagedStatusChanged>;
constexpr SwitchOff kLt = switch_off<LtEnabledStatusChanged, LtEngagedStatusChanged>;
constexpr SwitchOff kInboundNc = switch_off<InboundNcStatusChanged, InboundNcEngagedStatusChanged>;
constexpr SwitchOff kInboundSe = switch_off<InboundSeStatusChanged, InboundSeEngagedStatusChanged>;
constexpr SwitchOff kInboundLt = switch_off<InboundLtStatusChanged, InboundLtEngagedStatusChanged>;

struct Rule {
  // Gives true only for an update that switches this very feature on. Switching it off, or
  // engaging it, sets off no rule.
  Switched trigger;
  // Five is the longest list in use, so a rule with more rivals needs a larger array.
  std::array<SwitchOff, 5> rivals;  // the rest is null
};

// AT leaves NC on, though NC switches AT off. Inbound AT goes with everything.
constexpr Rule kRules[] = {
    {switched<AtEnabledStatusChanged>, {kSe, kLt, kInboundSe, kInboundLt}},
    {switched<NcEnabledStatusChanged>, {kAt, kSe, kLt, kInboundSe, kInboundLt}},
    {switched<SeEnabledStatusChanged>, {kAt, kNc, kLt, kInboundNc, kInboundLt}},
    {switched<LtEnabledStatusChanged>, {kAt, kNc, kSe, kInboundNc, kInboundSe}},
    {switched<InboundNcStatusChanged>, {kInboundSe, kInboundLt}},
    {switched<InboundSeStatusChanged>, {kInboundNc, kInboundLt}},
    {switched<InboundLtStatusChanged>, {kInboundNc, kInboundSe}},
};

}  // namespace

// Nothing is applied here: the caller gets the updates and the state stays as it was. With SE
// engaged and inbound LT enabled, switching AT on gives two updates, one for each.
std::vector<StateUpdate> get_mutual_exclusivity_updates(const StateUpdate& update,
                                                        const EndpointState& state) {
  std::vector<StateUpdate> updates;
  for (const Rule& rule : kRules) {
    if (rule.trigger(update) != true) continue;
    for (const SwitchOff rival : rule.rivals) {
      // Shorter lists end in null pointers, which must not be called.
      if (rival) rival(state, updates);
    }
  }
  return updates;
}

}  // namespace talvo_sdk::endpoint
