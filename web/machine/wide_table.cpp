#include "web/machine/wide_table.h"

#include <fmt/format.h>

#include "frameworklib/http/resource.h"

void BeginWideTable(TWFhttpresource& page, std::string_view htmlTitle, std::string_view glyph) {
  page.Panel(htmlTitle, glyph);
  page.Write("<div class='table-responsive'><table class='table table-bordered'>\r\n");
}

void WriteTitles(TWFhttpresource& page, std::initializer_list<std::string_view> htmlTitles) {
  page.Write("<tr>");
  for (const std::string_view title : htmlTitles)
    page.Write(fmt::format("<th class='text-center'>{}</th>", title));
  page.Write("</tr>\r\n");
}

void EndWideTable(TWFhttpresource& page) {
  page.Write("</table></div>\r\n");
  page.EndPanel();
}
