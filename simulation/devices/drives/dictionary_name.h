#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "simulation/bus/node.h"

namespace sim {

/// The 16 characters in which a master notes which dictionary it gave a device. They lie in several objects,
/// the first character of each in its highest byte. Empty at first. Any thread may call.
class DictionaryName {
 public:
  struct Place {
    std::uint16_t index;
    std::uint8_t sub_index;
  };
  /// Defines the objects in `node`, all of the same size.
  DictionaryName(Node& node, std::vector<Place> places);

  [[nodiscard]] std::string text() const;
  /// As after a download that was saved.
  void set(std::string_view text);
  /// The device takes what a master writes, and goes on with the name that it has.
  void drop_writes(bool drops);

  // For the device's model.

  void save();
  /// Back to what was saved last.
  void restore();

 private:
  [[nodiscard]] std::size_t object_size() const;

  Node& node_;
  const std::vector<Place> places_;
  std::mutex mutex_;
  std::string saved_;
  bool drops_writes_ = false;
};

}  // namespace sim
