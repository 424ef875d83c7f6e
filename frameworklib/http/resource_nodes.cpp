#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdarg>

#include "frameworklib/http/resource.h"
#include "platform/text.h"

namespace {

/// The most bytes that a value takes in a reply, with its escapes. Longer values are cut.
constexpr std::size_t longestValue = 1023;

/// Tells for each byte whether it is written into a value as it is. Such a byte is called plain here. All
/// others are escaped.
using PlainBytes = std::array<bool, 256>;

/// Returns the table in which the bytes from ' ' to '}' are plain, except for `marks`. The next byte, '~', is
/// escaped like the control characters.
constexpr PlainBytes PlainBut(std::string_view marks) {
  PlainBytes plain{};
  for (char c = ' '; c <= '}'; ++c) plain[c] = marks.find(c) == std::string_view::npos;
  return plain;
}
constexpr PlainBytes plainInJson = PlainBut("\"\\"), plainInXml = PlainBut("\"\\<>&'");

/// Returns the number of plain bytes with which the text begins.
std::size_t PlainRun(std::string_view text, const PlainBytes& plain) {
  return std::ranges::find_if_not(text, [&](unsigned char byte) { return plain[byte]; }) - text.begin();
}

/// Returns how a character that is not plain is written. Whoever reads the values decodes exactly this form,
/// as js/printer.js does for the web pages. So JSON values have it too, although JSON has escapes of its own.
/// Of the escapes below, only the doubled backslash is also one of JSON.
std::string Escaped(char c) {
  if (c == '"') return "&quot;";
  if (c == '\\') return "\\\\";
  if (c == '<') return "&lt;";
  if (c == '>') return "&gt;";
  if (c == '&') return "&amp;";
  if (c == '\'') return "&apos;";
  return fmt::format("0X{:02X}", static_cast<unsigned char>(c));
}

/// Appends a text as a value. A value that gets longer than `longestValue` is cut, but never within an
/// escape.
void AppendValue(std::string& body, std::string_view text, const PlainBytes& plain) {
  // A text of plain characters needs no conversion.
  if (PlainRun(text, plain) == text.size()) {
    body += text.substr(0, longestValue);
    return;
  }
  const std::size_t end = body.size() + longestValue;
  // The value is written in Windows-1252 if possible, and otherwise in UTF-8. Of a very long text only the
  // beginning is kept here. The limit of `4 * longestValue` bytes is generous, because each of these bytes
  // takes at least one byte in the value. The loop below cuts the value exactly.
  const std::string bytes = plat::any_from_utf8(text, 4 * longestValue);
  for (std::string_view rest = bytes;;) {
    const std::size_t run = PlainRun(rest, plain);
    body += rest.substr(0, std::min(run, end - body.size()));
    if (run == rest.size()) return;
    const std::string escape = Escaped(rest[run]);
    if (body.size() + escape.size() > end) return;
    body += escape;
    rest.remove_prefix(run + 1);
  }
}

/// Appends several characters and texts to the body.
void Append(std::string& body, const auto&... pieces) {
  ((body += pieces), ...);
}

}  // namespace

void TWFhttpresource::SetContentTypeByPath(const TWFhttpRequest& request) {
  const bool isXml = request.path.find("xml") != std::string::npos;
  SetContentType(isXml ? "application/xml" : "application/json");
}

void TWFhttpresource::Indent(std::size_t depth) {
  Output().append(2 * depth, ' ');
}

void TWFhttpresource::WriteSeparator(Written kind) {
  if (nodes_.empty() || isXml_) return;
  Write(nodes_.back().hasMember || lastWritten_ == kind ? ",\r\n" : "\r\n");
}

void TWFhttpresource::MarkMember(bool on) {
  if (!nodes_.empty()) nodes_.back().hasMember = on;
}

void TWFhttpresource::BeginMember() {
  if (nodes_.empty()) return;
  // With the kind `nothing`, a comma comes first only if the node already has a member.
  WriteSeparator(Written::nothing);
  MarkMember(true);
  Indent(nodes_.size());
}

void TWFhttpresource::BeginNode(std::string_view name, bool isArray) {
  BeginMember();
  std::string& body = Output();
  const char bracket = isArray ? '[' : '{';
  // XML names every node. JSON names only those that lie in an object. The line break behind a bracket is
  // written together with what follows. The outermost bracket also has one of its own, which gives an empty
  // line. JSON parsers ignore the empty line, but the replies are to stay the same to the byte.
  if (isXml_) {
    Append(body, '<', name, ">\r\n");
  } else if (nodes_.empty()) {
    Append(body, bracket, "\r\n");
  } else if (nodes_.back().isArray) {
    Append(body, bracket);
  } else {
    // Only the name of an object has a blank before the colon. JSON parsers ignore this blank, but what the
    // server sends to other programs is to stay the same to the byte.
    Append(body, '"', name, isArray ? "\": " : "\" : ", bracket);
  }
  nodes_.push_back({std::string(name), isArray});
  lastWritten_ = isArray ? Written::array : Written::object;  // for WriteSeparator
}

void TWFhttpresource::BeginObject(std::string_view name) {
  BeginNode(name, false);
}

void TWFhttpresource::BeginArray(std::string_view name) {
  BeginNode(name, true);
}

void TWFhttpresource::EndNode() {
  if (nodes_.empty()) return;
  const Node node = std::move(nodes_.back());
  nodes_.pop_back();
  lastWritten_ = node.isArray ? Written::array : Written::object;  // for WriteSeparator
  // In XML each member has already ended its own line.
  if (!isXml_) Write("\r\n");
  Indent(nodes_.size());
  if (isXml_) {
    Append(Output(), "</", node.name, ">\r\n");
  } else {
    Append(Output(), node.isArray ? ']' : '}');
  }
}

void TWFhttpresource::WriteMember(std::string_view name, std::string_view text, bool isQuoted) {
  if (nodes_.empty()) return;
  BeginMember();
  lastWritten_ = Written::value;  // for WriteSeparator
  std::string& body = Output();
  if (isXml_) {
    Append(body, '<', name, '>');
    AppendValue(body, text, plainInXml);
    Append(body, "</", name, ">\r\n");
    return;
  }
  if (!nodes_.back().isArray) Append(body, '"', name, "\": ");
  if (isQuoted) body += '"';
  AppendValue(body, text, plainInJson);
  if (isQuoted) body += '"';
}

void TWFhttpresource::WriteValue(std::string_view name, const char* format, ...) {
  const bool isQuoted = format[0] != '#';
  std::va_list arguments;
  va_start(arguments, format);
  const std::string text = Format(format, arguments);
  va_end(arguments);
  // The '#' at the beginning of the format is not written.
  WriteMember(name, std::string_view(text).substr(isQuoted ? 0 : 1), isQuoted);
}

void TWFhttpresource::WriteText(std::string_view name, std::optional<std::string_view> text) {
  WriteMember(name, text.value_or("NULL"), true);
}

void TWFhttpresource::WriteInt(std::string_view name, std::int64_t value) {
  WriteMember(name, fmt::format_int(value).c_str(), false);
}

void TWFhttpresource::WriteUInt(std::string_view name, std::uint64_t value) {
  WriteMember(name, fmt::format_int(value).c_str(), false);
}

void TWFhttpresource::WriteDouble(std::string_view name, double value) {
  // JSON knows no infinite numbers.
  WriteMember(name, std::isfinite(value) ? fmt::format("{:.3f}", value) : "null", false);
}

void TWFhttpresource::WriteBool(std::string_view name, bool value) {
  WriteMember(name, value ? "true" : "false", false);
}
