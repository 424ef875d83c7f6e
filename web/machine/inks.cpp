#include "web/machine/inks.h"

#include <fmt/format.h>

#include <array>
#include <vector>

#include "frameworklib/http/text.h"
#include "machine/commands/environment.h"
#include "model/inks.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/words/head_state.h"
#include "web/framework/parameters.h"
#include "web/machine/ink_colours.h"
#include "web/machine/ink_figures.h"
#include "web/machine/wide_table.h"

namespace {

constexpr std::string_view inkScript = R"(
function GetPN(name, parm, def) {
  const value = prompt('Enter ink part/number for ' + name, def);
  if (value !== null && value !== def) location.href = 'inkusage_setpn?' + parm + '=' + encodeURIComponent(value);
})";

/// Returns the parameter for the part number of the ink in this channel. `channel` counts from 0, as Parm
/// expects it, although the names of these parameters count from 1.
TWFparm& PartNumber(int channel) {
  return Parm("InkSet.Color%d.InkPartNumber", channel);
}

/// Returns the table cells that show these figures, with the amounts in litres.
std::string InkUseCells(const InkFigures& use) {
  std::string html;
  for (const std::int64_t count : use.cleanings)
    html += fmt::format("<td class='text-center'>{}</td>", count);
  for (const double millilitres : {use.toPrint, use.toClean, use.toPrint + use.toClean})
    html += fmt::format("<td class='text-right'>{:.3f}</td>", millilitres / 1000);
  return html;
}

/// A row in a table of inks.
struct InkRow {
  const InkUsageEntry* ink;
  std::string htmlType;  ///< HTML for the column "Type"
};

/// Returns the type of a loaded ink as an HTML link. The type is the name of the ink's waveform, followed by
/// the ink's part number if there is one. When the user clicks on the link, the page asks him for a new part
/// number.
std::string LoadedType(const InkUsageEntry& ink, int channel) {
  const std::string number = InkChannelPartNumber[channel].get();
  std::string label = InkChannelWaveform[channel].get();
  if (!number.empty()) label += fmt::format(" (PN: {})", number);
  // This parameter sets InkChannelPartNumber. The page's script needs the parameter's name, because it sends
  // the new part number under that name.
  const TWFparm& parameter = PartNumber(channel);
  return fmt::format("<a href='#' onclick=\"GetPN('{}','{}','{}'); return false;\">{}</a>",
                     HTTP_EscapeScript(ink.name), parameter.name(),
                     HTTP_EscapeScript(parameter.Format(TWFparm::forFile)), HTTP_EscapeHtml(label));
}

/// Writes a table with one row for each ink, and the totals below.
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

bool TWF_HTTP_HTML_InkUsage::ChangesSomething(const TWFhttpRequest& request) const {
  return request.path.starts_with("/inkusage_setpn?");
}

TWFhttpResult TWF_HTTP_HTML_InkUsage::Handle(const TWFhttpRequest& request) {
  if (ChangesSomething(request) && !request.arguments.empty()) {
    const auto& [name, value] = request.arguments.front();
    // The name of the argument is that of a parameter, and its value is the new value. Only the parameters
    // for the inks' part numbers can be set here.
    for (int channel = 0; channel < inkChannelLimit; ++channel) {
      if (PartNumber(channel).name() != name) continue;
      const std::string refusal = SetParameterFromWeb(PartNumber(channel), value);
      if (!refusal.empty()) return Unprocessable(refusal);
    }
  }

  const std::vector<InkUsageEntry> inks = GetInkUsage();
  // The loaded inks are listed in the order of their channels. An ink that several channels have is listed
  // once, for the first of them. `loadedChannel` is that channel, counted from 1, or 0 for an ink that is not
  // loaded.
  std::array<const InkUsageEntry*, inkChannelLimit> inkOfChannel{};
  std::vector<InkRow> loaded, unloaded;
  for (const InkUsageEntry& ink : inks) {
    if (ink.loadedChannel >= 1 && ink.loadedChannel <= inkChannelLimit) {
      inkOfChannel[ink.loadedChannel - 1] = &ink;
    } else {
      unloaded.push_back({&ink, HTTP_EscapeHtml(ink.name)});
    }
  }
  // HeadColumnCount is never above inkChannelLimit, which is the size of the array.
  for (int channel = 0; channel < HeadColumnCount(); ++channel) {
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
  for (int channel = 0; channel < HeadColumnCount(); ++channel) {
    if (!InkChannelInUse(channel)) continue;
    BeginObject("Ink");
    WriteText("Color", InkColourName(InkChannelColour[channel]));
    WriteText("Type", InkChannelWaveform[channel].get());  // the name of the ink's waveform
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
  // Channels without an ink are listed too, so an ink's place in the array tells its channel.
  for (int channel = 0; channel < HeadColumnCount(); ++channel) {
    const int colour = InkChannelColour[channel];
    BeginObject("Ink");
    WriteText("color", InkColourName(colour));
    WriteText("type", InkChannelWaveform[channel].get());  // the name of the ink's waveform
    WriteText("rgbcolor", WebInkColour(colour));
    EndNode();
  }
  EndNode();
  EndNode();
  return TWFhttpResult::done;
}
