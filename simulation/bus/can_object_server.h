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

  /// Takes a master's message and returns the answer, or nothing when the node has nothing to say.
  [[nodiscard]] std::optional<Message> answer(const Message& request);

 private:
  /// The transfer that is under way.
  struct Transfer {
    enum class Kind { none, download, upload };
    Kind kind = Kind::none;
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::uint8_t toggle = 0;                     ///< toggle bit that the next segment must have
    std::size_t done = 0;                        ///< bytes of an upload that the master already has
    std::optional<std::uint32_t> promised_size;  ///< size that the master has announced for a download
    Bytes value;                                 ///< what is uploaded, or was downloaded so far
  };

  // Each of these takes one step of a transfer and returns the answer to it.
  [[nodiscard]] std::optional<Message> begin_download(const Message& request);
  [[nodiscard]] std::optional<Message> download_segment(const Message& request);
  [[nodiscard]] std::optional<Message> begin_upload();
  [[nodiscard]] std::optional<Message> upload_segment(const Message& request);

  /// Writes a complete value into the node. Returns `accepted` when the node takes the value.
  [[nodiscard]] std::optional<Message> write(std::span<const std::uint8_t> value, const Message& accepted);
  /// Ends the transfer, and returns the message that tells the master why. Returns nothing for
  /// Abort::timed_out, which means that the node does not answer.
  [[nodiscard]] std::optional<Message> abort(Abort reason);
  /// Returns a message that holds the command and the number of the transfer's object. Its other bytes are 0.
  [[nodiscard]] Message about_object(std::uint8_t command) const;

  Node& node_;
  Transfer transfer_;
};

}  // namespace sim
