#pragma once

#include "heads/head_link.h"
#include "platform/threads/shared.h"

// This header holds what the heads' thread (heads_thread.cpp) and the operations on the heads (heads.cpp)
// share. Other folders use heads.h instead. Only the waveform editor in web/ also includes this header,
// because it logs into the channel of the heads.

/// The connection to the head controllers. Null while the heads are off. Always null on a real machine,
/// because the program can drive only simulated heads.
extern plat::Shared<HeadLink*> ActiveHeadLink;

/// Returns the log channel of the heads.
[[nodiscard]] int HeadLog();
/// Reads from the parameters which positions on the carriage have a head, and which ports of the controllers
/// these heads use. Writes the positions into HeadPositionInUse and the ports into HeadPortsUsed.
void UsePlacedPorts();
/// Makes the next download send each head its waveform, even if the head has had the same one before.
void ForgetSentWaveforms();

/// Calls `action(column, row, port)` for each head that HeadPositionInUse names. Calls it for all heads, also
/// after one call has returned false. Returns true when no call has returned false.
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

/// Calls `action(link, controller)` for each controller in use, also after one call has returned false.
/// Returns true when at least one controller is in use and no call has returned false.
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
