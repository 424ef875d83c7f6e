#pragma once

#include "platform/threads/shared.h"

/// The dryer program's own panel lies over the lower part of the operating pages. Any thread.
inline plat::Shared<bool> DryerPanelShown;
