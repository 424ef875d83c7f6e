#pragma once

#include "frameworklib/core/mandate.h"
#include "platform/threads/shared.h"

/// The mandate for the last request to a wiper that has no driver of its own (`Plotter.wiper.moveRequest` or
/// `Plotter.motionUnit.wiperCycleRequest`). It is set before the request, so that whoever carries the request
/// out finds it.
extern plat::Guarded<TWFmandate> WiperMandate;
