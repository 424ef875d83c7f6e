#include "web/machine/heads_and_inks.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <vector>

#include "frameworklib/core/utilities.h"
#include "frameworklib/http/text.h"
#include "machine/commands/environment.h"
#include "model/inks.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/records/head_history.h"
#include "model/words/head_state.h"
#include "web/framework/parameters.h"
#include "web/machine/ink_colours.h"
#include "web/machine/ink_figures.h"

namespace {

int ChannelCount() {
  return std::min<int>(InkChannelCount, inkChannelLimit);
}

// The heads

/// One look at the history, in which each head is either installed or replaced.
struct HeadLists {
  struct Installed {
    int channel, row;
    const HeadHistoryRecord* head;
  };

  HeadLists() {
    const int channels = ChannelCount(), rows = HeadRowsInUse();
    for (int channel = 0; channel < channels; ++channel) {
      for (int row = 0; row < rows; ++row) {
        const HeadHistoryRecord* const head = history->At(channel, row);
        if (head && head->serial != 0) installed.push_back({channel, row, head});
      }
    }
    replaced = history->Replaced(channels, rows);
  }

  const std::shared_ptr<const HeadHistory> history = GetHeadHistory();
  std::vector<Installed> installed;
  std::vector<const HeadHistoryRecord*> replaced;
};

std::string Cell(std::string_view text) {
  return fmt::format("<td>{}</td>", HTTP_EscapeHtml(text));
}

std::string HeadInkCells(int colour, std::string_view type) {
  return fmt::format("<td class='text-left'>{}</td>\r\n{}", InkColourLabel(colour, ""), Cell(type));
}

/// On a phone it scrolls sideways inside its panel.
void BeginWideTable(TWFhttpresource& page, std::string_view title, std::string_view glyph) {
  page.Panel(title, glyph);
  page.Write("<div class='table-responsive'><table class='table table-bordered'>\r\n");
}

void EndWideTable(TWFhttpresource& page) {
  page.Write("</table></div>\r\n");
  page.EndPanel();
}

void WriteTitles(TWFhttpresource& page, std::initializer_list<std::string_view> htmlTitles) {
  page.Write("<tr>");
  for (const std::string_view title : htmlTitles)
    page.Write(fmt::format("<th class='text-center'>{}</th>", title));
  page.Write("</tr>\r\n");
}

// The inks

constexpr std::string_view inkScript = R"(
function GetPN(name, parm, def) {
  const value = prompt('Enter ink part/number for ' + name, def);
  if (value !== null && value !== def) location.href = 'inkusage_setpn?' + parm + '=' + encodeURIComponent(value);
})";

TWFparm& PartNumber(int channel) {
  return Parm("InkSet.Color%d.InkPartNumber", channel);
}

std::string InkUseCells(const InkFigures& use) {
  std::string html;
  for (const std::int64_t count : use.cleanings)
    html += fmt::format("<td class='text-center'>{}</td>", count);
  for (const double millilitres : {use.toPrint, use.toClean, use.toPrint + use.toClean})
    html += fmt::format("<td class='text-right'>{:.3f}</td>", millilitres / 1000);
  return html;
}

struct InkRow {
  const InkUsageEntry* ink;
  std::string htmlType;
};

/// A link that asks for the part number.
std::string LoadedType(const InkUsageEntry& ink, int channel) {
  const std::string number = InkChannelPartNumber[channel].get();
  std::string label = InkChannelWaveform[channel].get();
  if (!number.empty()) label += fmt::format(" (PN: {})", number);
  const TWFparm& parameter = PartNumber(channel);
  return fmt::format("<a href='#' onclick=\"GetPN('{}','{}','{}'); return false;\">{}</a>",
                     HTTP_EscapeScript(ink.name), parameter.name(),
                     HTTP_EscapeScript(parameter.Format(TWFparm::forFile)), HTTP_EscapeHtml(label));
}

void WriteInkTable(TWFhttpresource& page, std::string_view title, const std::vector<InkRow>& rows) {
  BeginWideTable(page, title, "tint");
  page.Write(
      "<tr><th class='text-center' colspan=2>Ink</th><th class='text-center' colspan=3>Cleanings</th>"
      "<th class='text-center' colspan=3>Ink used (liters)</th></tr>\r\n");
  WriteTitles(page, {"Color", "Type", "Soft", "Normal", "Strong", "To print", "To clean", "Total"});
  InkFigures totals;
  for (const auto& [ink, htmlType] : rows) {
    const InkFigures use(*ink);
    page.Write(fmt::format("<tr><td>{}</td>\r\n<td>{}</td>{}</tr>\r\n", InkColourLabel(ink->colour), htmlType,
                           InkUseCells(use)));
    totals.Add(use);
  }
  page.Write(fmt::format("<tfoot><tr class='active'><td colspan=2><b>Totals</b></td>{}</tr></tfoot>\r\n",
                         InkUseCells(totals)));
  EndWideTable(page);
}

}  // namespace

TWFhttpResult TWF_HTTP_HTML_Heads::Handle(const TWFhttpRequest& /*request*/) {
  const HeadLists lists;
  SetStyle("tr td { padding: 5px !important; text-align: center; }");
  Body("root", "fluid");
  Navbar("Printheads History");
  EndNavbar();

  Write("<div class='row'>\r\n<div class='col-md-6'>\r\n");
  BeginWideTable(*this, "Currently installed heads", {});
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
  BeginWideTable(*this, "Uninstalled heads", {});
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

bool TWF_HTTP_HTML_InkUsage::ChangesSomething(const TWFhttpRequest& request) const {
  return request.path.starts_with("/inkusage_setpn?");
}

TWFhttpResult TWF_HTTP_HTML_InkUsage::Handle(const TWFhttpRequest& request) {
  if (ChangesSomething(request) && !request.arguments.empty()) {
    const auto& [name, value] = request.arguments.front();
    for (int channel = 0; channel < inkChannelLimit; ++channel) {
      if (PartNumber(channel).name() != name) continue;
      const std::string refusal = SetParameterFromWeb(PartNumber(channel), value);
      if (!refusal.empty()) return Unprocessable(refusal);
    }
  }

  const std::vector<InkUsageEntry> inks = GetInkUsage();
  std::array<const InkUsageEntry*, inkChannelLimit> inkOfChannel{};
  std::vector<InkRow> loaded, unloaded;
  for (const InkUsageEntry& ink : inks) {
    if (ink.loadedChannel >= 1 && ink.loadedChannel <= inkChannelLimit) {
      inkOfChannel[ink.loadedChannel - 1] = &ink;
    } else {
      unloaded.push_back({&ink, HTTP_EscapeHtml(ink.name)});
    }
  }
  for (int channel = 0; channel < ChannelCount(); ++channel) {
    if (const InkUsageEntry* ink = inkOfChannel[channel]) loaded.push_back({ink, LoadedType(*ink, channel)});
  }

  SetScript(inkScript);
  SetStyle("tr td { padding: 5px !important; }");
  Body("root", "fluid");
  Navbar("Ink Usage");
  if (request.accessLevel == levelDeveloper)
    Write("<a class='btn btn-default' href='wfedit'>Waveform editor</a>\r\n");
  EndNavbar();
  WriteInkTable(*this, "Currently loaded inks", loaded);
  WriteInkTable(*this, "Unloaded inks", unloaded);
  EndBody();
  EndHtml();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_XJ_InkUsage::Handle(const TWFhttpRequest& request) {
  SetContentTypeByPath(request);
  BeginArray("TWinkusage");
  for (int channel = 0; channel < ChannelCount(); ++channel) {
    if (!InkChannelInUse(channel)) continue;
    BeginObject("Ink");
    WriteText("Color", InkColourName(InkChannelColour[channel]));
    WriteText("Type", InkChannelWaveform[channel].get());
    WriteBool("LowLevel", (InkChannelStatus[channel] & inkRunningOut) != 0);
    InkFigures(InkUsageOf(channel).value_or(InkUsageEntry())).Write(*this);
    EndNode();
  }
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_XJ_InkConfig::Handle(const TWFhttpRequest& request) {
  SetContentTypeByPath(request);
  BeginObject("InkConfig");
  BeginArray("inks");
  for (int channel = 0; channel < ChannelCount(); ++channel) {
    const int colour = InkChannelColour[channel];
    BeginObject("Ink");
    WriteText("color", InkColourName(colour));
    WriteText("type", InkChannelWaveform[channel].get());
    WriteText("rgbcolor", WebInkColour(colour));
    EndNode();
  }
  EndNode();
  EndNode();
  return TWFhttpResult::done;
}
