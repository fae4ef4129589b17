// Makes the redacted text out of what a network has found, by the rules that came with the network.
//
//   const PIIPostProcessor rules(json);
//   rules.run_postprocess("call Ann on 5551234", {{"FIRSTNAME", 5, 8}}).first;  // "call [NAME] on [NUMBER]"
//
// First the rules add the dates and numbers that they find. Then the passes run that the document's
// "pipeline_order" names: some change the list of entities, "redact" writes the list into the text, others
// rewrite that text. Last the tags are tidied. A search that reaches a limit of Pattern throws.
//
// The object never changes, so any number of threads may use it at once.
#pragma once

#include <string>
#include <utility>

#include "pii/passes/entity.h"
#include "pii/rules/rules.h"

namespace talvo::nn {

class PIIPostProcessor {
 public:
  using Impl = PIIRules;

  // Throws as LoadRules does.
  explicit PIIPostProcessor(const std::string& json) : impl_(LoadRules(json)) {}

  // For the text that the network is about to see; see credentials.h.
  void apply_password_lookback(std::string& text) const;
  void apply_credential_deglue(std::string& text) const;

  // The redacted text, and the same before its tags became categories.
  std::pair<std::string, std::string> run_postprocess(const std::string& text, Entities entities) const;

 private:
  const Impl impl_;
};

}  // namespace talvo::nn
