/*
 * Sets words of function blocks, records and reports the roll's errors, and combines three halt
 * flags.
 */
#include "drivers/units/roll_frame.h"

#include "model/words/plotter_words.h"

void SetWords(IOB_FB& block, std::initializer_list<std::pair<std::string_view, double>> values) {
  // The fraction is lost here, so callers scale factors first: 0.5 with denominator 100 is passed
  // as 50.
  for (const auto& [name, value] : values) *block.Find(name) = WholePart(value);
}

void RollFrame::Raise(Error raised) {
  error = raised;
  driver.SetError(errorDriver, raised);
}

bool RollFrame::IsHalted() {
  return Plotter.carriageHalt != 0 || Plotter.media.halt != 0 || Plotter.emergencyHalt != 0;
}
