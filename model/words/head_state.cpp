#include "model/words/head_state.h"

#include <algorithm>

#include "model/machine_model.h"
#include "model/parameters.h"

plat::Shared<HeadsStateCode> HeadsInitState = HeadsStateCode::idle;
plat::Guarded<std::string> HeadsStatusText;
plat::Shared<bool> HeadsBootLongWait, HeadsLayoutChanged;
plat::Shared<std::int32_t> HeadHeaterCountdown;

PerHeadPort<HeadPortCode> HeadPortState;
PerHeadPort<std::uint32_t> HeadErrorBits, HeadWarningBits, HeadEncoderCount;
PerHeadPort<std::int8_t> HeadSpeedMBs;
PerHeadPort<std::int32_t> HeadSpeedErrors;
std::array<plat::Shared<std::uint8_t>, headControllerLimit> HeadPortsUsed;
std::array<plat::Shared<std::int32_t>, 2> HeadDiagnosticValues;

PerHeadPosition<bool> HeadPositionInUse;
PerHeadPosition<std::uint8_t> HeadCompatibility;
PerHeadPosition<std::int32_t> HeadLinkTemperature, HeadSetPoint;
PerHeadPosition<float> HeadTemperature;
plat::Shared<bool> HeadTemperaturesValid;
plat::Shared<std::int32_t> HeadTempColumns;

std::optional<HeadPort> HeadPortAt(int column, int row) {
  if (column < 0 || column >= inkChannelLimit || row < 0 || row >= headRowLimit) return std::nullopt;
  // The parameter has two digits, for the controller and the port. Both count from 1 there.
  const int digits = Parm("HeadsLayout.Color%dRow%d.Port", column, row).GetInt();
  const HeadPort at{.controller = digits / 10 - 1, .port = digits % 10 - 1};
  if (at.controller < 0 || at.controller >= headControllerLimit) return std::nullopt;
  if (at.port < 0 || at.port >= headPortLimit) return std::nullopt;
  return at;
}

int HeadDpiFactor() {
  if (ModelIs(models::withTwoColoursPerHead)) return 2;
  return ModelIs(models::withSharedHeads) ? 4 : 1;
}

int HeadColumnCount() {
  // "NumberOfHeads" is the number of sets of heads, 1 or 2. Each set prints all colours.
  const int columns =
      Parm("HeadsLayout.NumberOfColors").GetInt() * Parm("HeadsLayout.NumberOfHeads").GetInt();
  return std::clamp(columns, 1, inkChannelLimit);
}

int HeadRowsInUse() {
  return std::clamp<int>(HeadRowCount, 1, headRowLimit);
}

int HeadOffset(int column, int row) {
  return Parm("HeadsLayout.Color%dRow%d.Offset", column, row).GetInt();
}

std::vector<HeadRows> HeadRowRuns() {
  const int rows = HeadRowsInUse();
  std::vector<HeadRows> runs;
  // First comes the run of all rows, then the runs that are one row shorter, and so on.
  for (int count = rows; count > 0; --count) {
    for (int first = 0; first + count <= rows; ++first) runs.push_back({first, count});
  }
  return runs;
}

HeadRows ActiveHeadRows() {
  const std::vector<HeadRows> runs = HeadRowRuns();
  const auto choice = static_cast<std::size_t>(Parm("Settings.ActiveHeadsRows").GetInt());
  // A choice that the present layout does not have stands for all rows.
  return runs[choice < runs.size() ? choice : 0];
}
