#pragma once

#include "platform/threads/shared.h"

/// True while the panel of the dryer's own program lies over the lower part of the operating pages. Any
/// thread.
inline plat::Shared<bool> DryerPanelShown;
