// What only code can reach of the operators; graphs from files are tested through the voice converter.
#include <gmock/gmock.h>

#include "operators/copy_op.h"
#include "operators/left_pad_zeros_op.h"
#include "operators/sequence_ops.h"

namespace talvo::nn {
namespace {

using testing::ElementsAre;

// Checks operators that are put together in code, without a model file: creation by type name, the
// callback of a sequence, and padding on the left. A matrix is written as its rows, its columns
// and then its values row by row, so {1, 1, {7}} is the single number 7.
TEST(Op, IsCreatedByTheExactNameOfItsType) {
  EXPECT_TRUE(Op::create("DynamicSequentialOp"));
  // Names that differ in one letter's case, or are empty, must fail just as other unknown names
  // do.
  for (const char* name : {"ConcatOp", "TextModelOp", "copyop", ""})
    EXPECT_THROW(Op::create(name), std::out_of_range) << name;
}

TEST(LegacyDynamicSequentialOp, ShowsEveryResultToItsObserver) {
  InferenceContext context;
  LegacyDynamicSequentialOp sequence;
  for (int i = 0; i < 3; ++i) sequence.append(std::make_shared<CopyOp>());
  std::vector<std::pair<int, float>> seen;
  // The callback runs inside forward, so it has to be set before that call, and "seen" has to
  // outlive it.
  sequence.setCallback([&](const PoolMatXf& result, int child) { seen.emplace_back(child, result.data[0]); });
  sequence.forward(context, {1, 1, {7}});
  // Three copies in a row keep the 7, so the pairs differ only in the child's number, which counts
  // from 0.
  EXPECT_THAT(seen, ElementsAre(std::pair(0, 7), std::pair(1, 7), std::pair(2, 7)));
}

TEST(LeftPadZerosOp, PadsEveryRow) {
  InferenceContext context;
  const LeftPadZerosOp op(2, 3);
  // The rows are to end up 6 wide here: a row of 4 gets two zeros in front, a row of 6 stays as it
  // is, and a row of 7 is refused with an error.
  EXPECT_THAT(op.pad(context, {2, 4, {1, 2, 3, 4, 5, 6, 7, 8}}, 4).data,
              ElementsAre(0, 0, 1, 2, 3, 4, 0, 0, 5, 6, 7, 8));
  EXPECT_THAT(op.pad(context, {1, 6, {1, 2, 3, 4, 5, 6}}, 4).data, ElementsAre(1, 2, 3, 4, 5, 6));
  EXPECT_THROW(op.pad(context, {1, 7, std::vector<float>(7)}, 4), std::runtime_error);
}

}  // namespace
}  // namespace talvo::nn
