#include <fmt/format.h>

#include <cstdarg>

#include "frameworklib/http/resource.h"
#include "frameworklib/http/text.h"

namespace {

/// Returns the HTML of an icon, or an empty text when `glyph` is empty.
std::string GlyphSpan(std::string_view glyph) {
  if (glyph.empty()) return {};
  return fmt::format("<span class=\"glyphicon glyphicon-{}\"></span>", glyph);
}

}  // namespace

void TWFhttpresource::Body(std::string_view id, std::string_view variant) {
  const std::string_view dash = variant.empty() ? "" : "-";
  Write(fmt::format("<body>\r\n<div id=\"{}\" class=\"container{}{}\">\r\n", id, dash, variant));
}

void TWFhttpresource::EndBody() {
  Write("</div>\r\n</body>\r\n");
}

void TWFhttpresource::Navbar(std::string_view title, std::string_view glyph,
                             std::string_view htmlFormAttributes) {
  Write(
      "<br><div class=\"navbar navbar-default\" style=\"background: linear-gradient(rgb(223,242,250), "
      "rgb(179,223,243)); border-color: rgb(143,208,236);\">\r\n"
      "   <div class=\"container-fluid\">\r\n"
      "       <div class=\"navbar-header\">\r\n"
      "            <span class=\"navbar-brand\" style=\"color: rgb(49,112,143);\">");
  Write(fmt::format("{}&nbsp;{}</span>\r\n</div>\r\n", GlyphSpan(glyph), HTTP_EscapeHtml(title)));
  // With `formCharset` the browser sends the form's values in UTF-8.
  Write(fmt::format("<form class=\"navbar-form navbar-right form-inline\" {} {}>\r\n", formCharset,
                    htmlFormAttributes));
}

void TWFhttpresource::EndNavbar() {
  Write("</form></div></div>\r\n");
}

void TWFhttpresource::Panel(std::string_view htmlTitle, std::string_view glyph) {
  Write("<div class=\"panel panel-default\">\r\n<div class=\"panel-heading\">");
  Write(fmt::format("{}&nbsp;{}</div>\r\n", GlyphSpan(glyph), htmlTitle));
}

void TWFhttpresource::EndPanel() {
  Write("</div>\r\n");
}

void TWFhttpresource::PanelTable(std::string_view htmlTitle, std::string_view glyph) {
  Panel(htmlTitle, glyph);
  Write("<table class=\"table\">\r\n");
}

void TWFhttpresource::EndPanelTable() {
  Write("</table>\r\n");
  EndPanel();
}

void TWFhttpresource::TableRow(std::string_view htmlLabel, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const std::string value = Format(format, arguments);
  va_end(arguments);
  Write(fmt::format(
      "<tr><td class=\"text-right\"><strong>{}</strong></td><td class=\"text-left\">{}</td></tr>\r\n",
      htmlLabel, HTTP_EscapeHtml(value)));
}

void TWFhttpresource::Alert(std::string_view kind, std::string_view title, std::string_view text) {
  Write(fmt::format("<br><div class=\"alert alert-{}\"><strong>{}</strong> {}</div>\r\n", kind,
                    HTTP_EscapeHtml(title), HTTP_EscapeHtml(text)));
}
