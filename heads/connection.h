#pragma once

#include "heads/head_link.h"
#include "platform/threads/shared.h"

// What the heads' thread and their operations share. For this folder alone.

/// Null while the heads are off, and on a machine without a link.
extern plat::Shared<HeadLink*> ActiveHeadLink;

[[nodiscard]] int HeadLog();
/// Fills HeadPortsUsed and HeadPositionInUse from the layout.
void UsePlacedPorts();
/// Makes the next download send each head its waveform, also one that it has already.
void ForgetSentWaveforms();

/// Calls `action(column, row, port)` for each position in use. True when all calls were.
template <class Action>
bool ForEachHead(Action action) {
  bool all = true;
  for (int column = 0; column < inkChannelLimit; ++column) {
    for (int row = 0; row < headRowLimit; ++row) {
      const auto port = HeadPositionInUse[column][row] ? HeadPortAt(column, row) : std::nullopt;
      if (port) all &= action(column, row, *port);
    }
  }
  return all;
}

/// Calls `action(link, controller)` for each controller in use. True when there is one and all calls were.
template <class Action>
bool ForEachController(Action action) {
  HeadLink* const link = ActiveHeadLink;
  bool any = false, all = true;
  for (int controller = 0; link && controller < headControllerLimit; ++controller) {
    if (HeadPortsUsed[controller] == 0) continue;
    any = true;
    all &= action(*link, controller);
  }
  return any && all;
}
