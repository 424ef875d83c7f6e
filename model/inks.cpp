#include "model/inks.h"

#include <algorithm>

#include "frameworklib/core/data_files.h"
#include "model/codes/capping_type.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/head_state.h"
#include "platform/files/files.h"
#include "platform/text.h"

namespace {

plat::Guarded<std::shared_ptr<const InkLists>> inkLists(std::make_shared<const InkLists>());

bool IsDualCmyk(const InkLists& inks) {
  constexpr std::string_view processColours[] = {"Cyan", "Magenta", "Yellow", "Black"};
  return std::ranges::all_of(processColours, [&](std::string_view colour) {
    int count = 0;
    for (int channel = 0; channel < inkChannelLimit; ++channel) {
      count += inks.present[channel] && InkColourName(InkChannelColour[channel]) == colour;
    }
    return count == 2;
  });
}

InkLists FindInks() {
  constexpr std::size_t longestParameterText = 63;
  InkLists inks;
  for (plat::FileEntry& file : plat::list_files(std::string(waveformFolder) + "*.wf")) {
    if (file.name.size() <= longestParameterText) inks.waveforms.push_back(std::move(file.name));
  }
  for (int channel = 0; channel < inkChannelLimit; ++channel) {
    const std::string wanted = InkChannelWaveform[channel].get();
    const auto isWanted = [&](const std::string& name) { return plat::equal_ignoring_case(name, wanted); };
    inks.present[channel] = InkChannelInUse(channel) && std::ranges::any_of(inks.waveforms, isWanted);
  }
  inks.dualCmykCapable = IsDualCmyk(inks);
  return inks;
}

}  // namespace

bool InkChannelInUse(int channel) {
  return channel >= 0 && channel < HeadColumnCount() && InkChannelColour[channel] != 0 &&
         InkChannelWaveform[channel].with([](const std::string& name) { return !name.empty(); });
}

bool CanShareTanks() {
  return ModelIs(ModelSet{models::VX4, models::VX4x} | models::vx4Family) &&
         InkChannelCount == inkChannelLimit;
}

int TankPartnerOf(int channel) {
  const bool areShared = ModelIs(models::vx4Family) && Parm("InkSupply.NumberOftanks").IsOn();
  return areShared ? inkChannelLimit - 1 - channel : channel;
}

bool HasCappingPumps() {
  return Parm("InkSupply.Cleaning.CappingType").GetInt() != cappingRevision20;
}

std::shared_ptr<const InkLists> GetInks() {
  return inkLists.get();
}

void LoadInks(bool reset) {
  auto lock = LockDataFiles();
  const auto inks = std::make_shared<const InkLists>(FindInks());
  inkLists.set(inks);
  const TWFchoices waveforms(inks, &inks->waveforms);
  for (int channel = 0; channel < inkChannelLimit; ++channel) {
    Parm("InkSet.Color%d.InkWaveform", channel).SetChoices(waveforms);
  }
  MarkLoadedInks();
  lock.unlock();
  if (reset) SaveCounters();
}
