#pragma once

#include "model/machine_model.h"
#include "pages/kit/page_builder.h"

/// All models. Stands in the tables of rows and inputs for what does not depend on the model.
inline constexpr ModelSet anyModel =
    models::legacyFamily | models::vx3Family | models::vx4Family | models::vxkFamily;

/// Declares the rows of the motion diagnostics: one for each unit that the machine has, with the buttons that
/// the state of its drive allows. GUI thread.
void AddUnitRows(PageBuilder& page);

// The captions of two buttons that can also show a result in place of their caption.
inline constexpr const char* durabilityCaption = "Durability";
inline constexpr const char* checkSpeedCaption = "Check speed";
