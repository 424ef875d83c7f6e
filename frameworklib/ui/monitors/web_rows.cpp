#include "frameworklib/ui/monitors/web_rows.h"

#include <fmt/format.h>

#include "frameworklib/http/resource.h"
#include "frameworklib/http/text.h"

void TWFwebCells::Add(std::string_view id, std::string_view json) {
  elements_.push_back(fmt::format(R"({{ "id" : "{}", "val" : "{}" }})", id, json));
}

void TWFwebCells::AddLine(int line, std::string_view json) {
  Add(fmt::format("l{}", line), json);
}

void TWFwebCells::Write(TWFhttpresource& page, std::string_view object, std::string_view array) const {
  page.SetContentType("application/json");
  page.BeginObject(object);
  page.BeginArray(array);
  page.Write(fmt::format("{}", fmt::join(elements_, ",\r\n")));
  page.EndNode();
  page.EndNode();
}

void UI_WriteMonitorRow(TWFhttpresource& page, std::string_view label, int width, int line) {
  page.Printf("<tr><td style='width:150px;'>%s</td><td style='width:%dpx;' id='l%d'></td></tr>\r\n",
              HTTP_EscapeHtml(label).c_str(), width, line);
}
