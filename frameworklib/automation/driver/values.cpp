#include "frameworklib/automation/driver/values.h"

#include <utility>

#include "frameworklib/core/log/logger.h"

template <class T>
const T* TWFvalues::Find(std::size_t index) const {
  return index < size() ? std::get_if<T>(&values_[index].value_) : nullptr;
}

std::nullopt_t TWFvalues::Refuse(std::size_t index, const char* wanted) const {
  TWFlogger::Printf(logChannel_, "%.*s: value %zu of %zu is not %s", static_cast<int>(key_.size()),
                    key_.data(), index + 1, size(), wanted);
  return std::nullopt;
}

std::optional<std::int64_t> TWFvalues::Integer(std::size_t index) const {
  if (const auto* const number = Find<std::int64_t>(index)) return *number;
  return Refuse(index, "a whole number");
}

std::optional<double> TWFvalues::Real(std::size_t index) const {
  if (const auto* const number = Find<double>(index)) return *number;
  if (const auto* const number = Find<std::int64_t>(index)) return static_cast<double>(*number);
  return Refuse(index, "a number");
}

std::optional<std::string_view> TWFvalues::Text(std::size_t index) const {
  if (const auto* const text = Find<std::string_view>(index)) return *text;
  return Refuse(index, "a text");
}

TWFvalues TWFvalues::AsOffer() const {
  TWFvalues offer = *this;
  offer.isOffer_ = true;
  return offer;
}

TWFvalues TWFvalues::About(std::string_view key, int logChannel) const {
  TWFvalues named = *this;
  named.key_ = key;
  named.logChannel_ = logChannel;
  return named;
}

void TWFanswer::Add(TWFvalue value) {
  if (auto* const text = std::get_if<std::string_view>(&value.value_)) *text = texts_.emplace_front(*text);
  kept_.push_back(value);
  // The base class reads the values through `values_`. The vector may have moved them to get room, so
  // `values_` has to be set again.
  values_ = kept_;
}

void TWFanswer::Clear() {
  Set({});
}

bool TWFanswer::Set(std::initializer_list<TWFvalue> values) {
  // `kept_` holds the old values. `values` may repeat some of them, but as copies, so `kept_` can be cleared
  // at once. These copies still point to the old texts, so the texts live until this function ends.
  const auto oldTexts = std::exchange(texts_, {});
  kept_.clear();
  values_ = {};
  for (const TWFvalue& value : values) Add(value);
  return true;
}
