#include "frameworklib/core/log/log_channels.h"

#include <algorithm>

#include "platform/text.h"

int TWFlogChannels::Register(std::string_view name) {
  Entry entry{};
  plat::cut(name, entry.size() - 1).copy(entry.data(), entry.size() - 1);
  if (entry[0] == '\0') return 0;

  const std::scoped_lock lock(registering_);
  const int used = used_;
  const auto* const begin = names_.begin();
  // The search leaves out channel 0, because the result 0 says that the name has no channel of its own. So
  // whoever registers "TWF", which is the name of channel 0, gets another channel with that name.
  const auto* const known = std::find(begin + 1, begin + used, entry);
  if (known != begin + used) return static_cast<int>(known - begin);
  if (used == capacity) return 0;
  // The name is complete before the channel counts as used, because readers take no lock.
  names_[used] = entry;
  used_.store(used + 1, std::memory_order_release);
  return used;
}

std::string_view TWFlogChannels::Name(int channel) const {
  return channel >= 0 && channel < Count() ? names_[channel].data() : "";
}
