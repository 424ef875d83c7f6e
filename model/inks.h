#pragma once

#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "model/words/ink_channels.h"

// The inks that are installed, and the colours that an ink can have. Any thread but the automation cycle.

inline constexpr std::string_view waveformFolder = "Inks/", testWaveformFolder = "Inks/WFtest/";

struct InkColour {
  const char* name;
  const char* panelColour;  ///< "#AARRGGBB" of its drop
};
/// By colour code.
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

/// A code from a file or a peer; 0 for one that no colour has.
[[nodiscard]] constexpr int KnownInkColour(int code) {
  return code >= 0 && code < inkColourCount ? code : 0;
}
[[nodiscard]] constexpr const char* InkColourName(int code) {
  return inkColourTable[KnownInkColour(code)].name;
}

/// Whether the machine has that channel (from 0), and it has a waveform's name and a colour. The cycle too.
[[nodiscard]] bool InkChannelInUse(int channel);

/// The machine can be built with four main tanks for its eight colours.
[[nodiscard]] bool CanShareTanks();
/// The other channel that the program feeds from this one's main tank; without one, the channel itself.
[[nodiscard]] int TankPartnerOf(int channel);
/// The capping station has a pump for each ink; the one with a wiper has none.
[[nodiscard]] bool HasCappingPumps();

/// What LoadInks found.
struct InkLists {
  std::vector<std::string> waveforms;           ///< the files "Inks/*.wf", sorted
  std::array<bool, inkChannelLimit> present{};  ///< the channel is in use, and its waveform is among them
  bool dualCmykCapable = false;                 ///< cyan, magenta, yellow and black are each present twice
};
/// Never null.
[[nodiscard]] std::shared_ptr<const InkLists> GetInks();

/// Makes the lists anew from the folder and the channels' parameters, offers the waveforms as the choices of
/// these, and marks the loaded inks in the table of ink usage. `reset`: the ink set was changed, so that
/// table is saved at once.
void LoadInks(bool reset = false);
