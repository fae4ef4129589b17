// Stands at the end of a pipeline's node, and keeps the frames that it emits:
//
//   support::FrameSink<TextFrame> turns;
//   stage.Connect(&turns);
//   EXPECT_EQ(turns.Await(1).at(0).text_, "hello");
#pragma once

#include <utility>

#include "pipeline/graph/nodes.h"
#include "support/received.h"

namespace support {

template <typename Frame>
struct FrameSink : talvo::pipeline::Sink<Frame>, Received<Frame> {
  void On(Frame&& frame) override { this->Add(std::move(frame)); }
};

}  // namespace support
