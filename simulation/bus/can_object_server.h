#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "simulation/bus/node.h"

namespace sim {

/// Lets a master on a CAN bus read and write the objects of a node. In the words of CANopen the master
/// uploads an object when it reads it, and downloads one when it writes it. A value of up to 4 bytes goes in
/// one message, a longer value in segments of 7 bytes. Only one transfer is under way at a time: a new
/// transfer ends the one before.
class CanObjectServer {
 public:
  using Message = std::array<std::uint8_t, 8>;

  explicit CanObjectServer(Node& node) : node_(node) {}

  /// Takes a master's message of a transfer and returns the answer. Returns nothing when the node does not
  /// answer the message.
  [[nodiscard]] std::optional<Message> answer(const Message& request);

 private:
  /// The transfer that is under way.
  struct Transfer {
    enum class Kind { none, download, upload };
    Kind kind = Kind::none;
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::uint8_t toggle = 0;  ///< toggle bit of the next segment: it changes from segment to segment
    std::size_t done = 0;     ///< bytes of an upload that the master already has
    std::optional<std::uint32_t> promised_size;  ///< size that the master has announced for a download
    Bytes value;                                 ///< what is uploaded, or was downloaded so far
  };

  // Each of the next four functions takes one step of a transfer and returns the answer to the master.
  /// Begins to write an object. `request` holds a short value itself, which is written at once. The segments
  /// of a longer value follow.
  [[nodiscard]] std::optional<Message> begin_download(const Message& request);
  /// Takes the next segment of a value that the master writes. The last segment completes the value, which is
  /// then written into the node.
  [[nodiscard]] std::optional<Message> download_segment(const Message& request);
  /// Begins to read an object. The answer holds a value of 1 to 4 bytes itself. When the value is longer or
  /// empty, the answer holds only its size, and the master then asks for one segment after the other.
  [[nodiscard]] std::optional<Message> begin_upload();
  /// Returns the next segment of a value that the master reads.
  [[nodiscard]] std::optional<Message> upload_segment(const Message& request);

  /// Writes a complete value into the node. Returns `accepted` when the node takes the value.
  [[nodiscard]] std::optional<Message> write(std::span<const std::uint8_t> value, const Message& accepted);
  /// Ends the transfer, and returns the message that tells the master why. Returns nothing for
  /// Abort::timed_out, which means that the node does not answer.
  [[nodiscard]] std::optional<Message> abort(Abort reason);
  /// Returns a message that holds the command, and the index and sub-index of the transfer's object. Its
  /// other bytes are 0.
  [[nodiscard]] Message about_object(std::uint8_t command) const;

  Node& node_;
  Transfer transfer_;
};

}  // namespace sim
