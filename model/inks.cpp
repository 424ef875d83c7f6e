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

/// Returns true when cyan, magenta, yellow and black are each present in exactly two channels. The panel then
/// offers the "Dual CMYK mode".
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

/// Returns the waveforms in the folder "Inks", and which channels have one of them.
InkLists FindInks() {
  // A waveform with a longer name could not be chosen, because the choice is stored as a parameter's text.
  constexpr std::size_t longestParameterText = 63;  // bytes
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
  // Each ink channel counts as a column of heads, also where several colours share a head.
  return channel >= 0 && channel < HeadColumnCount() && InkChannelColour[channel] != 0 &&
         InkChannelWaveform[channel].with([](const std::string& name) { return !name.empty(); });
}

bool CanShareTanks() {
  return ModelIs(ModelSet{models::VX4, models::VX4x} | models::vx4Family) &&
         InkChannelCount == inkChannelLimit;
}

int TankPartnerOf(int channel) {
  // The parameter is on for "4 tanks", which the colours share in pairs. When the colours can't share tanks,
  // PLOTTER::AddPmuIss switches it off ("8 tanks") as it adds the board of the ink pumps. So this function
  // does not ask CanShareTanks again.
  const bool areShared = ModelIs(models::vx4Family) && Parm("InkSupply.NumberOftanks").IsOn();
  // The first channel shares its tank with the last, the second with the last but one, and so on.
  return areShared ? inkChannelLimit - 1 - channel : channel;
}

bool HasCappingPumps() {
  return Parm("InkSupply.Cleaning.CappingType").GetInt() != cappingRevision20;
}

std::shared_ptr<const InkLists> GetInks() {
  return inkLists.get();
}

void LoadInks(bool savesUsage) {
  auto lock = LockDataFiles();
  const auto inks = std::make_shared<const InkLists>(FindInks());
  inkLists.set(inks);
  // The choices are the list inside `inks`, which lives for as long as any parameter offers them.
  const TWFchoices waveforms(inks, &inks->waveforms);
  for (int channel = 0; channel < inkChannelLimit; ++channel) {
    Parm("InkSet.Color%d.InkWaveform", channel).SetChoices(waveforms);
  }
  MarkLoadedInks();
  lock.unlock();  // SaveCounters raises an error when it fails, and no lock may be held then
  if (savesUsage) SaveCounters();
}
