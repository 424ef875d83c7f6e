#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "model/words/ink_channels.h"

// The inks that are installed, and the colours that an ink can have. Any thread but the automation cycle.

/// The folders of the waveforms, the files by which the heads know how to fire an ink. The second folder
/// holds waveforms that are only tried out.
inline constexpr std::string_view waveformFolder = "Inks/", testWaveformFolder = "Inks/WFtest/";

struct InkColour {
  const char* name;
  const char* panelColour;  ///< the colour of the ink's drop on the panel, as "#AARRGGBB"
};
/// The colours. A colour's code is its place in this table.
inline constexpr InkColour inkColourTable[] = {
    {"Unused", ""},
    {"Black", "#FF404040"},
    {"Grey", "#FFA0A0A0"},
    {"Red", "#FFFF0000"},
    {"Orange", "#FFFF8000"},
    {"Golden Yellow", "#FFFFC000"},
    {"Yellow", "#FFF5E31D"},
    {"Green", "#FF04e904"},
    {"Cyan", "#FF00e6e6"},
    {"Blue", "#FF0000FF"},
    {"Violet", "#FFab29f6"},
    {"Magenta", "#FFd718d7"},
    {"White", "#FFFFFFFF"},
    {"Transparent", "#6040FFF0"},
    {"Light Grey", "#FFC0C0C0"},
    {"Light Red", "#FFFF8080"},
    {"Light Orange", "#FFFFC0A0"},
    {"Light Yellow", "#FFFFFFA0"},
    {"Light Green", "#FFA0FFA0"},
    {"Light Cyan", "#FFA0DFFF"},
    {"Light Blue", "#FFA0A0FF"},
    {"Light Violet", "#FFA0A0FF"},
    {"Light Magenta", "#FFFFA0FF"},
    {"Rhodamine", "#FFFF00FF"},
    {"Flavine", "#FFFFFF00"},
};
inline constexpr int inkColourCount = std::size(inkColourTable);

/// Returns the code of a colour that comes from a file or a peer, or 0 when no colour has this code.
[[nodiscard]] constexpr int KnownInkColour(int code) {
  return code >= 0 && code < inkColourCount ? code : 0;
}
[[nodiscard]] constexpr const char* InkColourName(int code) {
  return inkColourTable[KnownInkColour(code)].name;
}

/// Returns true when the machine has this ink channel, and the channel has a colour and the name of a
/// waveform. Ink channels count from 0. The automation cycle may call this function too.
[[nodiscard]] bool InkChannelInUse(int channel);

/// Returns true when two colours can share a main tank, so that four main tanks serve eight colours. Only
/// some models can do that, and only with eight colours. The parameter "InkSupply.NumberOftanks" tells
/// whether the colours of this machine do share tanks.
[[nodiscard]] bool CanShareTanks();
/// Returns the channel that has its ink from the same main tank as `channel`. Returns `channel` itself when
/// it has a tank of its own, and always on legacy machines, whose ink unit runs the tanks.
[[nodiscard]] int TankPartnerOf(int channel);
/// Returns true when the capping station has a pump for each ink. Stations of revision 2.0 have none.
[[nodiscard]] bool HasCappingPumps();

/// What LoadInks has found.
struct InkLists {
  std::vector<std::string> waveforms;  ///< the names of the files "Inks/*.wf", sorted
  /// True for each channel that is in use and whose waveform is among `waveforms`.
  std::array<bool, inkChannelLimit> present{};
  /// Cyan, magenta, yellow and black are each present twice. The panel then offers the "Dual CMYK mode".
  bool dualCmykCapable = false;
};
/// Returns what the last call of LoadInks has found. Never null.
[[nodiscard]] std::shared_ptr<const InkLists> GetInks();

/// Makes the lists of GetInks anew, from the folder "Inks" and the parameters of the channels. Then these
/// parameters offer the waveforms as their choices, and the table of ink usage shows which inks are loaded.
/// With `savesUsage` that table is also saved at once, because the operator has changed the set of inks.
void LoadInks(bool savesUsage = false);
