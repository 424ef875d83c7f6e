#pragma once

#include "frameworklib/core/errors.h"

// Who owns the machine: the jobs in remote mode, the operator in local mode. And what an error does to it.
// Any thread; but for entering remote mode also the cycle, where nothing waits.

void CTRL_EnterRemoteMode();
/// `wait`: for the pass that is being printed. `noteTime`: a pause begins.
void CTRL_EnterLocalMode(bool wait, bool noteTime);
[[nodiscard]] bool CTRL_IsRemoteMode();

/// Takes the inks concerned out of service, powers the drives down and sets ErrorEvent. Null: an emergency.
void CTRL_HandleError(const TWFerrorEvent* error);
void CTRL_ResetErrorEvent();
void CTRL_StopJogs();
