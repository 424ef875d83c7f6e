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

/// All print modes that there are. The descriptions tell the dots per inch, and how many dots a nozzle fires
/// in a second.
constexpr PrintMode modes[] = {
    {1, "600x600 20 kHz", 0},
    {2, "600x600 30 kHz", 1},
    {3, "600x600 40 kHz", 2},
    {4, "600x600 50 kHz", 3},
};

/// Returns true when this machine can print in the mode. A UV machine prints at two of the four speeds,
/// a machine of the legacy family without UV lamps at the three slower ones, and every other machine at all
/// four. The page of the media profiles has a field for the alignment of the passes at each of these speeds,
/// so the operator can align the passes in every mode that he can choose.
bool IsActive(const PrintMode& mode) {
  if (UvMachine) return mode.speedClass == 0 || mode.speedClass == 2;
  return mode.speedClass < 3 || !ModelIs(models::legacyFamily);
}

/// Sets the list from which the operator chooses the parameter's value. The value is an index into this list.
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
  // The operator can choose any rows that lie side by side. "2: 3..4" stands for two rows, the third and the
  // fourth.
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
