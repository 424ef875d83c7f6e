#include <string>

#include "machine/commands/startup.h"
#include "machine/plotter.h"
#include "platform/text.h"

namespace {

constexpr std::size_t longestText = 91;  ///< the most bytes of a progress text; a longer one is cut

}  // namespace

void CTRL_ShowProgress(std::string_view text, bool dots, int percent) {
  std::string line(text);
  if (!line.empty() && dots) line += "...";
  if (!line.empty() && percent > 0) line += " " + std::to_string(percent) + "%";
  ThePlotter->MotionStatusText.set(std::string(plat::cut(line, longestText)));
  // `withoutPercent` stands for work that cannot be measured in percent.
  ThePlotter->MotionStatusWithoutPercent = percent == withoutPercent;
}
