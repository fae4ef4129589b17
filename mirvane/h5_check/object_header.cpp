// See object_header.h.
#include "h5_check/object_header.h"

#include "h5_check/checksum.h"

namespace talvo::nn::h5 {
namespace {

constexpr std::uint64_t kContinuation = 0x10;
constexpr std::uint64_t kLinkCount = 0x16;

// Older files have no signatures and checksums here, and longer fields.
struct Form {
  bool old = false;
  std::size_t prefix_size = 8;  // of each message
};

// Returns the messages of the first part.
Bytes ReadStart(File& file, std::uint64_t address, Form& form) {
  // Enough for the longest start: 4 bytes of signature, version, flags, 16 and 4 optional bytes
  // and a size of 8 make 34.
  const Bytes start = file.Peek(address, 40);
  Bytes header = start;
  std::uint64_t size = 0;
  form.old = start.view().starts_with('\1');
  if (form.old) {
    header.Take(8);
    size = header.Number(4);
    header.Take(4);
  } else {
    header.Expect("OHDR\x02");
    const std::uint64_t flags = header.Number(1);
    form.prefix_size = flags & 0x04 ? 6 : 4;
    header.Take((flags & 0x20 ? 16 : 0) + (flags & 0x10 ? 4 : 0));
    // The two lowest flags give the width of the size: 0 to 3 stand for 1, 2, 4 and 8 bytes.
    size = header.Number(std::size_t{1} << (flags & 3));
  }
  // Comes before the sum below, which a size near the largest number would make wrap around.
  Require(size <= file.size());
  const std::uint64_t header_size = start.size() - header.size();
  Bytes part = file.Read(address, header_size + size + (form.old ? 0 : kChecksumSize));
  part.Take(header_size);
  // Leaves out the checksum at the end, which would otherwise be taken for a message.
  return part.Take(size);
}

Bytes ReadContinuation(File& file, Bytes place, const Form& form) {
  const std::uint64_t address = place.Address();
  Bytes part = file.Read(address, place.Length());
  if (form.old) return part;
  // The signature is part of what is summed, so it is taken off after the comparison.
  Bytes summed = part.Take(part.size() - kChecksumSize);
  Require(part.Number(kChecksumSize) == Checksum(summed.view()));
  summed.Expect("OCHK");
  return summed;
}

void CheckFlags(std::uint64_t type, std::uint64_t flags) {
  const bool is_known = type <= 0x18 && type != 0x09;
  const bool can_be_shared = type == 0x01 || (type >= 0x03 && type <= 0x05) || type == 0x0b || type == 0x0c;
  const bool shared = flags & 0x02, never_shared = flags & 0x04, may_be_shared = flags & 0x40;
  Require(!(shared && never_shared) && (!may_be_shared || can_be_shared || !is_known));
  // The others tell what a program has to do that doesn't know the message.
  const bool must_not_write = flags & 0x08, must_mark = flags & 0x10, is_marked = flags & 0x20;
  const bool must_not_read = flags & 0x80;
  // The mark needs 0x10 and excludes 0x08: flags of 0x30 pass, 0x20 and 0x38 don't.
  Require((!is_marked || (must_mark && !must_not_write)) && (is_known || !must_not_read));
}

Message TakeMessage(Bytes& part, const Form& form) {
  // The prefix is taken whole, so bytes in it that aren't read below are stepped over.
  Bytes prefix = part.Take(form.prefix_size);
  const std::uint64_t type = prefix.Number(form.old ? 2 : 1);
  const Bytes bytes = part.Take(prefix.Number(2));
  const std::uint64_t flags = prefix.Number(1);
  CheckFlags(type, flags);
  Require(!form.old || bytes.size() % 8 == 0);
  // The size is compared before the first byte is looked at, as an empty message has none.
  if (type == kLinkCount) Require(!form.old && bytes.size() >= 5 && bytes.view()[0] == 0);
  return {type, (flags & 0x02) != 0, bytes};
}

}  // namespace

std::vector<Message> ReadMessages(File& file, std::uint64_t object) {
  Form form;
  std::vector<Bytes> parts = {ReadStart(file, object, form)};
  std::vector<Message> messages;
  // The list grows while it is walked, so a continuation may name another. Messages come out part
  // by part, in the order in which the parts were found.
  for (std::size_t i = 0; i < parts.size(); ++i) {
    // A copy, because push_back may move the parts and leave a reference dangling.
    Bytes part = parts[i];
    // At least one message is taken from each part. A rest too short for a prefix is a gap and
    // ends the part.
    do {
      const Message message = TakeMessage(part, form);
      if (message.type == kContinuation) {
        parts.push_back(ReadContinuation(file, message.bytes, form));
      } else {
        messages.push_back(message);
      }
    } while (part.size() >= form.prefix_size);
  }
  return messages;
}

}  // namespace talvo::nn::h5
