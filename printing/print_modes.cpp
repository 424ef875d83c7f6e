#include "printing/print_modes.h"

#include <fmt/format.h>

#include <algorithm>
#include <memory>
#include <utility>

#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/words/head_state.h"
#include "model/words/machine_state.h"

namespace {

constexpr PrintMode modes[] = {
    {1, "600x600 20 kHz", 0},
    {2, "600x600 30 kHz", 1},
    {3, "600x600 40 kHz", 2},
    {4, "600x600 50 kHz", 3},
};

/// True when a media profile of this machine has an alignment for the mode.
bool IsActive(const PrintMode& mode) {
  if (UvMachine) return mode.speedClass == 0 || mode.speedClass == 2;
  return mode.speedClass < 3 || !ModelIs(models::legacyFamily);
}

void Offer(TWFparm& parameter, std::vector<std::string> choices) {
  if (parameter.GetInt() >= std::ssize(choices)) parameter.SetInt(0);
  parameter.SetChoices(std::make_shared<const std::vector<std::string>>(std::move(choices)));
}

}  // namespace

std::vector<PrintMode> PRINT_ActiveModes() {
  std::vector<PrintMode> active;
  std::ranges::copy_if(modes, std::back_inserter(active), IsActive);
  return active;
}

PrintMode PRINT_TestMode() {
  const std::vector<PrintMode> active = PRINT_ActiveModes();
  const auto choice = static_cast<std::size_t>(Parm("TestPrintMode").GetInt());
  return active[choice < active.size() ? choice : 0];
}

std::string PRINT_GetModeName(int code) {
  const auto mode = std::ranges::find(modes, code, &PrintMode::code);
  return mode != std::end(modes) && IsActive(*mode) ? mode->description : "Unknown print mode";
}

void PRINT_InitPrintModes() {
  std::vector<std::string> runs, descriptions;
  for (const HeadRows run : HeadRowRuns()) {
    runs.push_back(fmt::format("{}: {}..{}", run.count, run.first + 1, run.first + run.count));
  }
  for (const PrintMode& mode : PRINT_ActiveModes()) descriptions.emplace_back(mode.description);

  Offer(Parm("Settings.ActiveHeadsRows"), std::move(runs));
  Offer(Parm("TestPrintMode"), std::move(descriptions));
  Offer(Parm("TestDirection"), {"Unidirection", "Bidirection"});
  Offer(Parm("TestDotSize"), {"Small", "Medium", "Large"});
}

void PRINT_ForgetRowChoices() {
  Parm("Settings.ActiveHeadsRows").SetChoices(nullptr);
}
