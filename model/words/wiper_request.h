#pragma once

#include "frameworklib/core/mandate.h"
#include "platform/threads/shared.h"

/// Of whoever made the last request to a wiper without a driver of its own. Set before the request.
extern plat::Guarded<TWFmandate> WiperMandate;
