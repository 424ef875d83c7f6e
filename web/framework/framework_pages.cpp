#include "web/framework/framework_pages.h"

#include "frameworklib/core/app.h"
#include "frameworklib/http/text.h"

void WriteVersionsPanel(TWFhttpresource& page) {
  page.PanelTable("Firmware / Devices", "hdd");
  for (const std::string& version : TheApp->Versions()) page.TableRow("", "%s", version.c_str());
  page.EndPanelTable();
}

TWFhttpResult TWF_HTTP_HTML_Root::Handle(const TWFhttpRequest& /*request*/) {
  SetContent(HTTP_LoadContent("frame.html"));
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_HTML_MachineInfo::Handle(const TWFhttpRequest& /*request*/) {
  Body("root", "fluid");
  Navbar("Machine info");
  // Other pages put buttons into this group of the bar. This page has none.
  Write("<div class=\"form-group\">\r\n</div>\r\n");
  EndNavbar();
  Write("<div class=\"row\">\r\n<div class=\"col-xs-6\">\r\n");
  WriteVersionsPanel(*this);
  Write("</div>\r\n</div>\r\n");
  EndBody();
  EndHtml();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_XJ_DevicesVersions::Handle(const TWFhttpRequest& request) {
  SetContentTypeByPath(request);
  BeginArray("Devices");
  for (const std::string& version : TheApp->Versions()) WriteText("Device", version);
  EndNode();
  return TWFhttpResult::done;
}

TWFhttpResult TWF_HTTP_DUMP_RegisteredErrorsList::Handle(const TWFhttpRequest& /*request*/) {
  // The columns of the list are made of blanks, so this style makes the browser show blanks and line breaks
  // as they are. Programs that ignore the style need a tag <br> at the end of each line. The style hides
  // these tags, because a browser would otherwise show each line break twice.
  SetStyle("body { margin: 15px; font-family: monospace; white-space: pre; }\r\nbr { display: none; }");
  std::string list = HTTP_EscapeHtml(TheApp->DescribeErrors("\n"));
  // Inserts the tag in front of each line break. The search then goes on behind both, which are 5 characters
  // together.
  for (std::size_t at = 0; (at = list.find('\n', at)) != std::string::npos; at += 5) list.insert(at, "<br>");
  Write(list);
  EndHtml();
  return TWFhttpResult::done;
}
