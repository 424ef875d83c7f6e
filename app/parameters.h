#pragma once

#include <deque>

#include "frameworklib/core/parameters/parm.h"

/// Creates every setting of the machine, and the values that pages edit by id. Called once, before the first
/// TWFparm::Load. Who makes a list of choices at run time hands it over:
/// TWFparm::GetById(id).SetChoices(list).
void CreateParameterCatalogue(std::deque<TWFparm>& parameters);
