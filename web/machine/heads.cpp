#include "web/machine/heads.h"

#include <fmt/format.h>

#include <vector>

#include "frameworklib/core/utilities.h"
#include "frameworklib/http/text.h"
#include "model/inks.h"
#include "model/records/head_history.h"
#include "model/words/head_state.h"
#include "web/machine/ink_colours.h"
#include "web/machine/wide_table.h"

namespace {

/// The installed and the replaced heads. Both lists come from the same copy of the history. So no head is
/// in both lists, even if a head is being replaced at this moment.
struct HeadLists {
  struct Installed {
    int channel, row;  ///< the place of the head, counted from 0
    const HeadHistoryRecord* head;
  };

  HeadLists() {
    const int channels = HeadColumnCount(), rows = HeadRowsInUse();
    for (int channel = 0; channel < channels; ++channel) {
      for (int row = 0; row < rows; ++row) {
        const HeadHistoryRecord* const head = history->At(channel, row);
        // A head that has told no serial number has the number 0, and is not listed as installed.
        if (head && head->serial != 0) installed.push_back({channel, row, head});
      }
    }
    // A known head that stands in none of these places counts as replaced.
    replaced = history->Replaced(channels, rows);
  }

  /// The copy of the history that holds the records to which both lists point.
  const std::shared_ptr<const HeadHistory> history = GetHeadHistory();
  std::vector<Installed> installed;
  std::vector<const HeadHistoryRecord*> replaced;
};

/// Returns a table cell with this text.
std::string Cell(std::string_view text) {
  return fmt::format("<td>{}</td>", HTTP_EscapeHtml(text));
}

/// Returns two table cells: one with the colour of the ink, the other with its type, which is the name of the
/// ink's waveform.
std::string HeadInkCells(int colour, std::string_view type) {
  return fmt::format("<td class='text-left'>{}</td>\r\n{}", InkColourLabel(colour, ""), Cell(type));
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_Heads::Handle(const TWFhttpRequest& /*request*/) {
  const HeadLists lists;
  SetStyle("tr td { padding: 5px !important; text-align: center; }");
  Body("root", "fluid");
  Navbar("Printheads History");
  EndNavbar();

  Write("<div class='row'>\r\n<div class='col-md-6'>\r\n");
  BeginWideTable(*this, "Currently installed heads");
  WriteTitles(*this, {"Col.", "Row", "Serial", "Installed", "Color", "Ink used", "Temp.&#8451"});
  for (const auto& [channel, row, head] : lists.installed) {
    const std::string temperature =
        HeadTemperaturesValid ? fmt::format("{:.2f}", HeadTemperature[channel][row].load()) : "-";
    Printf("<tr><td>%d</td><td>%d</td>", channel + 1, row + 1);
    Write(Cell(head->serialText) + Cell(TIME_Format(timeDate, head->installed)));
    Write(HeadInkCells(InkChannelColour[channel], InkChannelWaveform[channel].get()));
    Printf("<td class='text-center'>%s</td>\r\n</tr>\r\n", temperature.c_str());
  }
  EndWideTable(*this);

  Write("</div>\r\n<div class='col-md-6'>\r\n");
  BeginWideTable(*this, "Uninstalled heads");
  WriteTitles(*this, {"#", "Serial", "Installed", "Uninstalled", "Color", "Ink used"});
  for (int number = 0; const HeadHistoryRecord* head : lists.replaced) {
    Printf("<tr><td>%d</td>", ++number);
    Write(Cell(head->serialText) + Cell(TIME_Format(timeDate, head->installed)) +
          Cell(TIME_Format(timeDate, head->lastSeen)));
    Write(HeadInkCells(head->InkColourCode(), head->InkName()) + "</tr>\r\n");
  }
  EndWideTable(*this);
  Write("</div>\r\n</div>\r\n");
  EndBody();
  EndHtml();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_XJ_Heads::Handle(const TWFhttpRequest& request) {
  const HeadLists lists;
  SetContentTypeByPath(request);
  BeginObject("PrintheadsHistory");
  // The type of an ink is the name of its waveform.
  BeginArray("Installed");
  for (const auto& [channel, row, head] : lists.installed) {
    BeginObject("Head");
    WriteInt("Column", channel + 1);
    WriteInt("Row", row + 1);
    WriteText("Serial", head->serialText);
    WriteInt("Installed", head->installed);
    WriteText("Color", InkColourName(InkChannelColour[channel]));
    WriteText("InkType", InkChannelWaveform[channel].get());
    EndNode();
  }
  EndNode();
  BeginArray("Uninstalled");
  for (const HeadHistoryRecord* head : lists.replaced) {
    BeginObject("Head");
    WriteText("Serial", head->serialText);
    WriteInt("Installed", head->installed);
    WriteInt("Removed", head->lastSeen);
    WriteText("Color", InkColourName(head->InkColourCode()));
    WriteText("InkType", head->InkName());
    EndNode();
  }
  EndNode();
  EndNode();
  return TWFhttpResult::done;
}
