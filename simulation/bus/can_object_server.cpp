#include "simulation/bus/can_object_server.h"

#include <algorithm>

namespace sim {

namespace {

// The commands are the upper three bits of a message's first byte. The same number means one thing in a
// request and another in an answer.
enum class Request : std::uint8_t {
  download_segment = 0x00,
  begin_download = 0x20,
  begin_upload = 0x40,
  upload_segment = 0x60,
  abort = 0x80,
};
enum Answer : std::uint8_t {
  segment_uploaded = 0x00,
  segment_downloaded = 0x20,
  upload_begun = 0x40,
  download_begun = 0x60,
  aborted = 0x80,
};
constexpr std::uint8_t command_bits = 0xe0;

// Bits in the first byte of the message that begins a transfer.
constexpr std::uint8_t size_given = 0x01;      // The message tells the size of the value.
constexpr std::uint8_t in_one_message = 0x02;  // The message holds the whole value.
// Bits in the first byte of a segment.
constexpr std::uint8_t last_segment = 0x01;
constexpr std::uint8_t toggle_bit = 0x10;  // changes from segment to segment, so that a lost one is noticed

// Sizes in bytes.
constexpr std::size_t longest_in_one_message = 4;
constexpr std::size_t segment_size = 7;

// Two more reasons to end a transfer, besides those of `Abort`. They mean that a message of the master was
// wrong, not that the node refuses the object.
constexpr Abort toggle_not_alternated{0x0503'0000};
constexpr Abort unknown_command{0x0504'0001};

}  // namespace

std::optional<CanObjectServer::Message> CanObjectServer::answer(const Message& request) {
  // CANopen allows object transfers only in the states pre-operational and operational. In any other state
  // the node does not answer, and the transfer that was under way is over.
  const NodeState state = node_.state();
  if (node_.is_silent() || (state != NodeState::pre_operational && state != NodeState::operational)) {
    transfer_ = {};
    return std::nullopt;
  }

  const auto command = static_cast<Request>(request[0] & command_bits);
  if (command == Request::download_segment) return download_segment(request);
  if (command == Request::upload_segment) return upload_segment(request);

  // Any other message ends the transfer that was under way.
  transfer_ = {};
  if (command == Request::abort) return std::nullopt;
  transfer_.index = to_number<std::uint16_t>(std::span(request).subspan(1));
  transfer_.sub_index = request[3];
  if (command == Request::begin_download) return begin_download(request);
  if (command == Request::begin_upload) return begin_upload();
  return abort(unknown_command);
}

std::optional<CanObjectServer::Message> CanObjectServer::begin_download(const Message& request) {
  const auto content = std::span(request).subspan(4);
  const bool sized = (request[0] & size_given) != 0;
  if ((request[0] & in_one_message) != 0) {
    // The request has 4 bytes for the value. With `size_given`, two bits tell how many of them are unused.
    // Otherwise the value is as long as the object, but 4 bytes at most.
    const std::size_t unused = request[0] >> 2 & 3;
    const std::size_t size =
        sized ? longest_in_one_message - unused : node_.value(transfer_.index, transfer_.sub_index).size();
    return write(content.first(std::min(size, longest_in_one_message)), about_object(download_begun));
  }
  transfer_.kind = Transfer::Kind::download;
  if (sized) transfer_.promised_size = to_number<std::uint32_t>(content);
  return about_object(download_begun);
}

std::optional<CanObjectServer::Message> CanObjectServer::download_segment(const Message& request) {
  if (transfer_.kind != Transfer::Kind::download) return abort(unknown_command);
  if ((request[0] & toggle_bit) != transfer_.toggle) return abort(toggle_not_alternated);

  // Three bits of the first byte tell how many of the segment's 7 bytes are unused.
  const std::size_t unused = request[0] >> 1 & 7;
  const auto content = std::span(request).subspan(1, segment_size - unused);
  transfer_.value.insert(transfer_.value.end(), content.begin(), content.end());
  const Message accepted{static_cast<std::uint8_t>(segment_downloaded | transfer_.toggle)};
  transfer_.toggle ^= toggle_bit;
  // The value must get the size that the master has announced. Without an announcement any size is right.
  const std::size_t promised = transfer_.promised_size.value_or(transfer_.value.size());
  if (transfer_.value.size() > promised) return abort(Abort::wrong_length);
  if ((request[0] & last_segment) == 0) return accepted;

  if (transfer_.value.size() != promised) return abort(Abort::wrong_length);
  return write(transfer_.value, accepted);
}

std::optional<CanObjectServer::Message> CanObjectServer::begin_upload() {
  Node::Reading reading = node_.read(transfer_.index, transfer_.sub_index);
  if (reading.abort != Abort::none) return abort(reading.abort);

  const std::size_t size = reading.value.size();
  // The answer holds a value of 1 to 4 bytes itself. An empty value goes in a segment, because the answer has
  // only two bits to tell how many of its 4 bytes are unused.
  if (size >= 1 && size <= longest_in_one_message) {
    const std::size_t unused = longest_in_one_message - size;
    Message message =
        about_object(static_cast<std::uint8_t>(upload_begun | unused << 2 | in_one_message | size_given));
    std::ranges::copy(reading.value, message.begin() + 4);
    return message;
  }
  transfer_.kind = Transfer::Kind::upload;
  transfer_.value = std::move(reading.value);
  Message message = about_object(upload_begun | size_given);
  std::ranges::copy(to_bytes(static_cast<std::uint32_t>(size)), message.begin() + 4);
  return message;
}

std::optional<CanObjectServer::Message> CanObjectServer::upload_segment(const Message& request) {
  if (transfer_.kind != Transfer::Kind::upload) return abort(unknown_command);
  if ((request[0] & toggle_bit) != transfer_.toggle) return abort(toggle_not_alternated);

  const auto rest = std::span(transfer_.value).subspan(transfer_.done);
  const auto content = rest.first(std::min(rest.size(), segment_size));
  const std::size_t unused = segment_size - content.size();
  const bool is_last = content.size() == rest.size();
  // The first byte also tells how many of the segment's 7 bytes are unused, and whether another segment
  // follows.
  Message message{static_cast<std::uint8_t>(segment_uploaded | transfer_.toggle | unused << 1 |
                                            (is_last ? last_segment : 0))};
  std::ranges::copy(content, message.begin() + 1);
  transfer_.done += content.size();
  transfer_.toggle ^= toggle_bit;
  if (is_last) transfer_ = {};
  return message;
}

std::optional<CanObjectServer::Message> CanObjectServer::write(std::span<const std::uint8_t> value,
                                                               const Message& accepted) {
  const Abort refused = node_.write(transfer_.index, transfer_.sub_index, value);
  if (refused != Abort::none) return abort(refused);
  transfer_ = {};
  return accepted;
}

std::optional<CanObjectServer::Message> CanObjectServer::abort(Abort reason) {
  Message message = about_object(aborted);
  std::ranges::copy(to_bytes(static_cast<std::uint32_t>(reason)), message.begin() + 4);
  transfer_ = {};
  // With this reason the node does not answer, so the master's own time-out ends the transfer.
  if (reason == Abort::timed_out) return std::nullopt;
  return message;
}

CanObjectServer::Message CanObjectServer::about_object(std::uint8_t command) const {
  return {command, static_cast<std::uint8_t>(transfer_.index),
          static_cast<std::uint8_t>(transfer_.index >> 8), transfer_.sub_index};
}

}  // namespace sim
