#pragma once

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "simulation/bus/node.h"

namespace sim {

/// The name of the dictionary that a simulated device was given last. The master writes the name into the
/// device after the dictionary. At each start the master reads the name, and downloads its dictionary
/// only when the device holds another name. The name has up to 16 characters, which lie in several objects of
/// the device. The first character of each object lies in the object's highest byte. The name is empty at
/// first. Any thread may call.
class DictionaryName {
 public:
  /// One of the objects that hold the name.
  struct Place {
    std::uint16_t index;
    std::uint8_t sub_index;
  };
  /// Defines the objects in `node` that hold the name. Each holds an equal part of its 16 characters.
  DictionaryName(Node& node, std::vector<Place> places);

  [[nodiscard]] std::string text() const;
  /// Gives the device this name and saves it, as after the download of a dictionary.
  void set(std::string_view text);
  /// Makes the device accept a name from its master without storing it, so that the old name stays.
  void drop_writes(bool drops);

  // These functions are for the device's model.

  /// Saves the present name, as the device does when its master has it save the parameters.
  void save();
  /// Brings back the name that was saved last, as a loss of power does.
  void restore();

 private:
  /// Returns how many characters each object holds.
  [[nodiscard]] std::size_t object_size() const;

  Node& node_;
  const std::vector<Place> places_;
  std::mutex mutex_;
  std::string saved_;
  bool drops_writes_ = false;
};

}  // namespace sim
