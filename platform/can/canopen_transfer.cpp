#include "platform/can/canopen_transfer.h"

#include <algorithm>

namespace plat::canopen {

namespace {

// The first byte of a message holds a command in its upper three bits, and flags in the others. The same
// command has another meaning in a request than in an answer.
constexpr std::uint8_t command_bits = 0xe0;
constexpr std::uint8_t download_request = 0x20, download_answer = 0x60;
constexpr std::uint8_t download_segment_request = 0x00, download_segment_answer = 0x20;
constexpr std::uint8_t upload_request = 0x40, upload_answer = 0x40;
constexpr std::uint8_t upload_segment_request = 0x60, upload_segment_answer = 0x00;
constexpr std::uint8_t abort_message = 0x80;

// Flags of the messages that begin a transfer, and of their answers. `size_given`: the message tells the size
// of the value. `expedited`: the value is short, and the message itself holds it.
constexpr std::uint8_t size_given = 0x01, expedited = 0x02;
// Flags of segments.
constexpr std::uint8_t last_segment = 0x01, toggle_bit = 0x10;

// How many bytes of a value fit into one message.
constexpr std::size_t expedited_size = 4, segment_size = 7;

// Codes by which the master tells the node why it has given up.
constexpr std::uint32_t toggle_not_alternated = 0x0503'0000;
constexpr std::uint32_t timed_out = 0x0504'0000;
constexpr std::uint32_t unknown_command = 0x0504'0001;
constexpr std::uint32_t out_of_memory = 0x0504'0005;
constexpr std::uint32_t wrong_length = 0x0607'0010;

/// Returns the number in the second half of a message, whose lowest byte comes first.
std::uint32_t number_of(const Data& message) {
  return message[4] | message[5] << 8 | message[6] << 16 | std::uint32_t{message[7]} << 24;
}

}  // namespace

Transfer Transfer::download(Object object, std::span<const std::uint8_t> value) {
  Transfer transfer(Step::begin_download, object);
  transfer.value_ = value;
  return transfer;
}

Transfer Transfer::upload(Object object, std::span<std::uint8_t> buffer) {
  Transfer transfer(Step::begin_upload, object);
  transfer.buffer_ = buffer;
  return transfer;
}

Data Transfer::begin() {
  if (step_ == Step::begin_upload) return about_object(upload_request);
  if (value_.size() > expedited_size) {
    return about_object(download_request | size_given, static_cast<std::uint32_t>(value_.size()));
  }
  // A short value goes into this first message, which also tells how many of its last 4 bytes are unused.
  // That number has 2 bits. They are enough, because Master::write() refuses an empty value.
  const std::size_t unused = expedited_size - value_.size();
  Data message =
      about_object(static_cast<std::uint8_t>(download_request | unused << 2 | expedited | size_given));
  std::ranges::copy(value_, message.end() - expedited_size);
  done_ = value_.size();
  return message;
}

std::optional<Data> Transfer::take(const Data& answer) {
  const std::uint8_t command = answer[0] & command_bits;
  const bool in_segments = step_ == Step::download_segments || step_ == Step::upload_segments;
  const bool names_object = (answer[1] | answer[2] << 8) == object_.index && answer[3] == object_.sub_index;
  // By an abort the node gives up. Before the first segment, only an abort that names this object counts. An
  // abort about another object may be the late end of an earlier transfer. Once segments are under way, the
  // node has already answered in this transfer, so each abort ends it.
  if (command == abort_message && (names_object || in_segments)) {
    result_ = {.status = Status::refused, .abort_code = number_of(answer)};
    return std::nullopt;
  }

  const bool downloads = step_ == Step::begin_download || step_ == Step::download_segments;
  if (!in_segments) {
    // An answer about another object, or to another command, may be late and belong to an earlier transfer.
    // So it is passed over.
    if (!names_object || command != (downloads ? download_answer : upload_answer)) return std::nullopt;
    return downloads ? download_begun() : upload_begun(answer);
  }
  // Answers about segments do not name the object, but they have to come in order: the toggle bit changes
  // from each answer to the next.
  if (command != (downloads ? download_segment_answer : upload_segment_answer)) {
    return abort(Status::bad_answer, unknown_command);
  }
  if ((answer[0] & toggle_bit) != toggle_) return abort(Status::bad_answer, toggle_not_alternated);
  toggle_ ^= toggle_bit;
  return downloads ? continue_download() : segment_uploaded(answer);
}

Data Transfer::time_out() {
  return abort(Status::no_answer, timed_out);
}

std::optional<Data> Transfer::download_begun() {
  step_ = Step::download_segments;
  return continue_download();
}

std::optional<Data> Transfer::continue_download() {
  if (done_ == value_.size()) return succeed();
  return next_segment();
}

Data Transfer::next_segment() {
  const auto content = value_.subspan(done_, std::min(segment_size, value_.size() - done_));
  done_ += content.size();
  // The first byte also tells how many of the 7 bytes behind it are unused, and whether this segment is the
  // last one.
  const std::size_t unused = segment_size - content.size();
  Data message{static_cast<std::uint8_t>(download_segment_request | toggle_ | unused << 1 |
                                         (done_ == value_.size() ? last_segment : 0))};
  std::ranges::copy(content, message.begin() + 1);
  return message;
}

std::optional<Data> Transfer::upload_begun(const Data& answer) {
  const bool sized = (answer[0] & size_given) != 0;
  if ((answer[0] & expedited) != 0) {
    // The answer holds the whole value, in its last 4 bytes.
    const std::size_t unused = sized ? answer[0] >> 2 & 3 : 0;
    store(std::span(answer).last(expedited_size).first(expedited_size - unused));
    return succeed();
  }
  if (sized) promised_size_ = number_of(answer);
  step_ = Step::upload_segments;
  return Data{upload_segment_request};
}

std::optional<Data> Transfer::segment_uploaded(const Data& answer) {
  // The first byte also tells how many of the 7 bytes behind it are unused.
  const std::size_t size = segment_size - (answer[0] >> 1 & 7);
  const bool is_last = (answer[0] & last_segment) != 0;
  store(std::span(answer).subspan(1, size));
  // When the node has not told the size before, any length is right.
  const std::size_t promised = promised_size_.value_or(done_);
  // The node must not send more than it has promised, and with the last segment not less. An empty segment
  // must be the last one, because empty segments could go on for ever.
  if (done_ > promised || (is_last ? done_ < promised : size == 0))
    return abort(Status::bad_answer, wrong_length);
  if (is_last) return succeed();
  if (done_ <= buffer_.size()) return Data{static_cast<std::uint8_t>(upload_segment_request | toggle_)};
  // The object is longer than the buffer, and the caller wants no more than fits. So this is a success, and
  // the abort only tells the node to send no more.
  succeed();
  return about_object(abort_message, out_of_memory);
}

void Transfer::store(std::span<const std::uint8_t> content) {
  // `done_` does not exceed the buffer's size here, because segment_uploaded() ends the transfer once the
  // object is longer than the buffer.
  const auto room = buffer_.subspan(done_);
  std::ranges::copy(content.first(std::min(content.size(), room.size())), room.begin());
  done_ += content.size();
}

std::nullopt_t Transfer::succeed() {
  result_ = {.size = std::min(done_, buffer_.size())};
  return std::nullopt;
}

Data Transfer::abort(Status status, std::uint32_t code) {
  result_ = {.status = status, .abort_code = code};
  return about_object(abort_message, code);
}

Data Transfer::about_object(std::uint8_t command, std::uint32_t number) const {
  const auto byte = [](std::uint32_t whole, int place) {
    return static_cast<std::uint8_t>(whole >> 8 * place);
  };
  return {command,         byte(object_.index, 0), byte(object_.index, 1), object_.sub_index,
          byte(number, 0), byte(number, 1),        byte(number, 2),        byte(number, 3)};
}

}  // namespace plat::canopen
