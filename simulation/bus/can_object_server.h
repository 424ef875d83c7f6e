#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>

#include "simulation/bus/node.h"

namespace sim {

/// A node's side of the object transfers on a CAN bus: in one message where the value fits, else in segments
/// of 7 bytes. One transfer at a time; a new one ends the one before.
class CanObjectServer {
 public:
  using Message = std::array<std::uint8_t, 8>;

  explicit CanObjectServer(Node& node) : node_(node) {}

  /// Takes a master's message and returns the answer; none when there is nothing to say.
  [[nodiscard]] std::optional<Message> answer(const Message& request);

 private:
  struct Transfer {
    enum class Kind { none, download, upload };
    Kind kind = Kind::none;
    std::uint16_t index = 0;
    std::uint8_t sub_index = 0;
    std::uint8_t toggle = 0;                     ///< as the next segment must have it
    std::size_t done = 0;                        ///< bytes of an upload
    std::optional<std::uint32_t> promised_size;  ///< of a download
    Bytes value;
  };

  [[nodiscard]] std::optional<Message> begin_download(const Message& request);
  [[nodiscard]] std::optional<Message> download_segment(const Message& request);
  [[nodiscard]] std::optional<Message> begin_upload();
  [[nodiscard]] std::optional<Message> upload_segment(const Message& request);

  /// Stores a complete value; `accepted` is the answer when the node takes it.
  [[nodiscard]] std::optional<Message> write(std::span<const std::uint8_t> value, const Message& accepted);
  [[nodiscard]] std::optional<Message> abort(Abort reason);
  /// With the number of the object and nothing else.
  [[nodiscard]] Message about_object(std::uint8_t command) const;

  Node& node_;
  Transfer transfer_;
};

}  // namespace sim
