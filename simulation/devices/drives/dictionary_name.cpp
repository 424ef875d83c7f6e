#include "simulation/devices/drives/dictionary_name.h"

#include <utility>

namespace sim {

namespace {

constexpr std::size_t length = 16;  ///< the characters that all objects hold together

}  // namespace

DictionaryName::DictionaryName(Node& node, std::vector<Place> places)
    : node_(node), places_(std::move(places)) {
  for (const Place place : places_) {
    node_.define(place.index, place.sub_index, Bytes(object_size()));
    node_.on_write(place.index, place.sub_index, [this, place](Bytes& value) {
      const std::scoped_lock lock(mutex_);
      // A test can make the device keep its old name, see drop_writes(). The node stores `value` after this
      // hook, so the old value has to take the place of the new one.
      if (drops_writes_) value = node_.value(place.index, place.sub_index);
      return Abort::none;
    });
  }
}

std::size_t DictionaryName::object_size() const {
  return length / places_.size();
}

std::string DictionaryName::text() const {
  std::string text;
  for (const auto [index, sub_index] : places_) {
    const Bytes value = node_.value(index, sub_index);
    // The first character is in the highest byte, which is the last in the object.
    text.append(value.rbegin(), value.rend());
  }
  return text.substr(0, text.find('\0'));
}

void DictionaryName::set(std::string_view text) {
  std::string rest(text);
  rest.resize(length);  // zeros fill up a short name
  for (const auto [index, sub_index] : places_) {
    // The first character goes into the highest byte, which is the last in the object.
    const std::string part = rest.substr(0, object_size());
    node_.set(index, sub_index, Bytes(part.rbegin(), part.rend()));
    rest.erase(0, part.size());
  }
  save();
}

void DictionaryName::drop_writes(bool drops) {
  const std::scoped_lock lock(mutex_);
  drops_writes_ = drops;
}

void DictionaryName::save() {
  const std::scoped_lock lock(mutex_);
  saved_ = text();
}

void DictionaryName::restore() {
  std::unique_lock lock(mutex_);
  const std::string saved = saved_;
  // The lock has to be free, because set() also saves the name, and takes the lock for that.
  lock.unlock();
  set(saved);
}

}  // namespace sim
