#include "web/machine/printer_info.h"

#include <fmt/format.h>

#include "frameworklib/core/app.h"
#include "frameworklib/core/utilities.h"
#include "frameworklib/http/text.h"
#include "model/machine_info.h"
#include "model/machine_model.h"
#include "model/parameters.h"
#include "model/records/counters.h"
#include "model/records/printed_jobs.h"
#include "web/framework/framework_pages.h"
#include "web/framework/parameters.h"

namespace {

constexpr std::string_view pageScript = R"(
function GetParm(title, name, present) {
  const value = prompt(title, present);
  if (value !== null && value !== present) location.href = 'info_set?' + name + '=' + encodeURIComponent(value);
}
function GetSerial(present) { GetParm('Enter Serial Number', 'SerialNumber', present); }
function GetOrderID(present) { GetParm('Enter Order Number', 'OrderNumber', present); })";

/// Returns the value of a parameter as text.
std::string TextOf(ParmHandle parameter) {
  return Parm(parameter).Format(TWFparm::forFile);
}

}  // namespace

bool TWF_HTTP_HTML_Printer_Info::ChangesSomething(const TWFhttpRequest& request) const {
  return request.path.starts_with("/info_set?");
}

TWFhttpResult TWF_HTTP_HTML_Printer_Info::Handle(const TWFhttpRequest& request) {
  // The server asks this resource for all paths that begin with "/info". This resource answers "/info.html",
  // and paths that begin with "/info_set?". All other paths are left to other resources.
  if (ChangesSomething(request)) {
    const bool isName = request.path.find("PrinterName") != std::string::npos;
    const TWFhttpResult result = isName ? Rename(request) : SetNumbers(request);
    if (result != TWFhttpResult::done) return result;
  } else if (request.path != "/info.html") {
    return TWFhttpResult::declined;
  }

  SetScript(pageScript);
  Body("root", "fluid");
  Navbar("Printer info");
  // This page has no buttons in its bar. They would stand in this group.
  Write("<div class=\"form-group\">\r\n</div>\r\n");
  EndNavbar();
  Write("<div class=\"row\">\r\n<div class=\"col-xs-6\">\r\n");
  WriteIdentification();
  WriteUsage();
  Write("</div>\r\n<div class=\"col-xs-6\">\r\n");
  WriteVersionsPanel(*this);
  Write("</div>\r\n</div>\r\n");
  EndBody();
  EndHtml();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_HTML_Printer_Info::Rename(const TWFhttpRequest& request) {
  if (request.accessLevel < levelAdministrator) return TWFhttpResult::unauthorised;
  const std::string name =
      request.GetString("Settings.PrinterName", TextOf("Settings.PrinterName"), /*stripQuotes=*/true);
  const std::string refusal = SetParameterFromWeb(Parm("Settings.PrinterName"), name);
  return refusal.empty() ? TWFhttpResult::done : Unprocessable(refusal);
}

TWFhttpResult TWF_HTTP_HTML_Printer_Info::SetNumbers(const TWFhttpRequest& request) {
  if (request.accessLevel < levelTWAdministrator) return TWFhttpResult::unauthorised;
  const bool fit = MachineIdentity.with([&](MachineInfo& info) {
    const std::string serial = request.GetString("SerialNumber", info.manufacturingId, /*stripQuotes=*/true);
    const std::string order = request.GetString("OrderNumber", info.orderNumber, /*stripQuotes=*/true);
    if (serial.size() > MachineInfo::longestText || order.size() > MachineInfo::longestText) return false;
    info.manufacturingId = serial;
    info.orderNumber = order;
    return true;
  });
  if (!fit) return Unprocessable("A number may have 15 bytes at most.");
  return SaveInfo() ? TWFhttpResult::done : Unprocessable("The numbers could not be saved.");
}

void TWF_HTTP_HTML_Printer_Info::WriteIdentification() {
  // Writes a row whose label is a link. A click on the link asks the user for a new value. `call` is the
  // JavaScript for this, up to its last argument. That argument is the present value, and is added here.
  const auto changeableRow = [&](std::string_view label, std::string_view call, const std::string& value) {
    TableRow(fmt::format("<a href='#' onclick=\"{}'{}'); return false;\">{}</a>", call,
                         HTTP_EscapeScript(value), label),
             "%s", value.c_str());
  };
  const MachineInfo info = MachineIdentity.get();
  const std::uint32_t systemId = SystemId();
  PanelTable("Identification", "barcode");
  changeableRow("Name:", "GetParm('Enter Machine Name','Settings.PrinterName',",
                TextOf("Settings.PrinterName"));
  TableRow("Model:", "%s", TheApp->machineName.get().c_str());
  changeableRow("Manufacturing ID:", "GetSerial(", info.manufacturingId);
  changeableRow("Order number/Serial number:", "GetOrderID(", info.orderNumber);
  TableRow("System ID:", "%s", systemId != 0 ? std::to_string(systemId).c_str() : "");
  TableRow("Network IP config:", "%s/%s", TextOf("Settings.Network.Address").c_str(),
           TextOf("Settings.Network.SubNetMask").c_str());
  EndPanelTable();
}

void TWF_HTTP_HTML_Printer_Info::WriteUsage() {
  constexpr int day = 24 * 3600;
  const MachineCounters counters = Counters.get();
  PanelTable("Usage", "time");
  TableRow("Installation date:", "%s",
           TIME_Format(timeDateLongYear, MachineIdentity.get().installationDate).c_str());
  TableRow("Power cycles:", "%d", counters.powerCycles);
  // The hours since the last full day are written like a time of day. They are written in UTC, because local
  // time would add the hours of the time zone.
  TableRow("Power on time:", "%d days %s hours", counters.powerOnTime / day,
           TIME_Format(timeOfDay, counters.powerOnTime % day, /*milliseconds=*/0, /*utc=*/true).c_str());
  // `validOnly` leaves out the entries without a start time, and those whose name begins with '#', such as
  // idle times.
  TableRow("Printed jobs:", "%zu", GetPrintJobs(/*validOnly=*/true).size());
  TableRow("Printed meters:", "%.2f linear / %.2f square", counters.printedLength, counters.printedArea);
  TableRow("Carriage scans:", "%d / %.2f meters", counters.carriageScans, counters.carriageTravel / 1000);
  if (ModelIs(models::withLegacyCapping)) TableRow("Capping motion:", "%d", counters.cappingMotions);
  EndPanelTable();
}

TWFhttpResult TWF_HTTP_XJ_Printer_Info::Handle(const TWFhttpRequest& request) {
  const MachineInfo info = MachineIdentity.get();
  SetContentTypeByPath(request);
  BeginObject("Info");
  WriteText("FriendlyName", TextOf("Settings.PrinterName"));
  WriteText("Model", TheApp->machineName.get());
  WriteText("ManufacturingID", info.manufacturingId);
  WriteText("OrderID", info.orderNumber);
  WriteUInt("SystemID", SystemId());
  WriteText("NetAddress", TextOf("Settings.Network.Address"));
  WriteText("NetMask", TextOf("Settings.Network.SubNetMask"));
  WriteText("Gateway", TextOf("Settings.Network.Gateway"));
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_XJ_Printer_Usage::Handle(const TWFhttpRequest& request) {
  const MachineCounters counters = Counters.get();
  SetContentTypeByPath(request);
  BeginObject("Usage");
  WriteText("InstallationDate", TIME_Format(timeDateLongYear, MachineIdentity.get().installationDate));
  WriteInt("PowerCycles", counters.powerCycles);
  WriteInt("PowerOnTime", counters.powerOnTime);
  // This number counts all entries of the job list. The page "/info.html" leaves some of them out, such as
  // those for the idle time between two jobs.
  WriteUInt("PrintedJobs", GetPrintJobs().size());
  WriteDouble("PrintedLinearMeters", counters.printedLength);
  WriteDouble("PrintedSquareMeters", counters.printedArea);
  WriteInt("CarriageScans", counters.carriageScans);
  WriteDouble("CarriageTravel", counters.carriageTravel / 1000);
  if (ModelIs(models::withLegacyCapping)) WriteInt("CappingMotion", counters.cappingMotions);
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_HTML_Printer_Status::Handle(const TWFhttpRequest& /*request*/) {
  SetContent(HTTP_LoadContent("status.html"));
  return TWFhttpResult::done;
}
