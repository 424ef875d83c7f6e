#pragma once

#include "model/machine_model.h"
#include "pages/kit/page_builder.h"

/// For the tables of rows and inputs.
inline constexpr ModelSet anyModel =
    models::legacyFamily | models::vx3Family | models::vx4Family | models::vxkFamily;

/// Declares the rows of the motion diagnostics: one for each unit that the machine has, with the buttons that
/// the state of its drive allows. GUI thread.
void AddUnitRows(PageBuilder& page);

// Of the buttons whose captions give way to a result.
inline constexpr const char* durabilityCaption = "Durability";
inline constexpr const char* checkSpeedCaption = "Check speed";
