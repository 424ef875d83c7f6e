#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "platform/can/canopen.h"

namespace plat::canopen {

/// How an object transfer has ended.
struct TransferResult {
  Status status = Status::ok;
  std::size_t size = 0;          ///< how many bytes were read
  std::uint32_t abort_code = 0;  ///< why the node, or the master, has given up; 0 when neither has
};

/// The master's side of one object transfer: a download writes an object of a node, an upload reads one. A
/// value of up to 4 bytes goes over the bus with the first message or its answer. A longer value follows in
/// segments of up to 7 bytes, and the node answers each message before the next one is sent.
///
/// This class knows neither the bus nor the time. Its owner sends the messages that it returns, and hands it
/// the node's answers until there is a result.
class Transfer {
 public:
  /// Prepares to write `value` into an object. The bytes of `value` must stay where they are until the
  /// transfer is over.
  [[nodiscard]] static Transfer download(Object object, std::span<const std::uint8_t> value);
  /// Prepares to read an object into `buffer`. Of a longer object `buffer` gets as much as fits.
  [[nodiscard]] static Transfer upload(Object object, std::span<std::uint8_t> buffer);

  /// Returns the first message to the node.
  [[nodiscard]] Data begin();
  /// Takes an answer of the node, and returns the next message to the node. There is no message when the
  /// transfer has succeeded, when the node has given up, or when the answer belongs to another transfer. A
  /// message can also be the last one, which tells the node that the transfer is over. So result() has to be
  /// looked at in any case.
  [[nodiscard]] std::optional<Data> take(const Data& answer);
  /// Ends the transfer because the node has not answered in time. Returns the message that tells the node of
  /// that.
  [[nodiscard]] Data time_out();

  /// Returns how the transfer has ended, or none while it is under way.
  [[nodiscard]] const std::optional<TransferResult>& result() const { return result_; }

 private:
  /// Which of the master's messages the node has to answer next.
  enum class Step { begin_download, download_segments, begin_upload, upload_segments };

  Transfer(Step step, Object object) : step_(step), object_(object) {}

  // Each of these functions carries the transfer on after an answer of the node. The result is the next
  // message to the node, if there is one.

  /// To be called when the node has agreed to a download. A short value has then already gone over the bus.
  /// Of a longer one the first segment follows.
  std::optional<Data> download_begun();
  /// Returns the next segment of a download, or ends the transfer when the node has taken the whole value.
  std::optional<Data> continue_download();
  /// Takes the first answer of an upload. It holds the whole value when that is short. Otherwise the value
  /// follows in segments, and the next message asks for the first one.
  std::optional<Data> upload_begun(const Data& answer);
  /// Takes a segment of the value that an upload reads. The next message asks for the next segment, or tells
  /// the node to stop.
  std::optional<Data> segment_uploaded(const Data& answer);

  /// Returns the next part of `value_` as a message.
  Data next_segment();
  /// Adds received bytes to `buffer_`, as far as there is room, and counts them all.
  void store(std::span<const std::uint8_t> content);
  /// Ends the transfer with success. There is no further message.
  std::nullopt_t succeed();
  /// Ends the transfer with a failure. Returns the message that tells the node of that.
  Data abort(Status status, std::uint32_t code);
  /// Returns a message that names the object. `number` fills its second half.
  [[nodiscard]] Data about_object(std::uint8_t command, std::uint32_t number = 0) const;

  Step step_;
  Object object_;
  std::span<const std::uint8_t> value_;         ///< what a download writes
  std::span<std::uint8_t> buffer_;              ///< where an upload puts what it reads
  std::size_t done_ = 0;                        ///< how many bytes of the object have gone over the bus
  std::optional<std::uint32_t> promised_size_;  ///< the size that the node has told at the begin of an upload
  /// The toggle bit of the segment under way. It changes with each segment, so that a segment that comes
  /// twice is noticed.
  std::uint8_t toggle_ = 0;
  std::optional<TransferResult> result_;
};

}  // namespace plat::canopen
