#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdarg>

#include "frameworklib/http/resource.h"
#include "platform/text.h"

namespace {

constexpr std::size_t longestValue = 1023;

bool IsPlain(char c, bool isXml) {
  if (c < ' ' || c > '}' || c == '"' || c == '\\') return false;
  return !isXml || (c != '<' && c != '>' && c != '&' && c != '\'');
}

/// How any other character of a value is written; peers decode exactly this, in JSON as in XML.
std::string Escaped(char c) {
  if (c == '"') return "&quot;";
  if (c == '\\') return "\\\\";
  if (c == '<') return "&lt;";
  if (c == '>') return "&gt;";
  if (c == '&') return "&amp;";
  if (c == '\'') return "&apos;";
  return fmt::format("0X{:02X}", static_cast<unsigned char>(c));
}

void AppendValue(std::string& body, std::string_view text, bool isXml) {
  if (std::ranges::all_of(text, [=](char c) { return IsPlain(c, isXml); })) {
    body += text.substr(0, longestValue);
    return;
  }
  const std::size_t end = body.size() + longestValue;
  for (const char c : plat::any_from_utf8(text, 4 * longestValue)) {
    const std::string written = IsPlain(c, isXml) ? std::string(1, c) : Escaped(c);
    if (body.size() + written.size() > end) break;
    body += written;
  }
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
  WriteSeparator(Written::nothing);  // in an open node that is never the last
  MarkMember(true);
  Indent(nodes_.size());
}

void TWFhttpresource::BeginNode(std::string_view name, bool isArray) {
  BeginMember();
  if (isXml_) {
    Write(fmt::format("<{}>\r\n", name));
  } else {
    const char bracket = isArray ? '[' : '{';
    if (nodes_.empty()) {
      Write(fmt::format("{}\r\n", bracket));
    } else if (nodes_.back().isArray) {
      Write({&bracket, 1});
    } else {
      Write(fmt::format("\"{}\"{}: {}", name, isArray ? "" : " ", bracket));
    }
  }
  nodes_.push_back({std::string(name), isArray});
  lastWritten_ = isArray ? Written::array : Written::object;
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
  lastWritten_ = node.isArray ? Written::array : Written::object;
  if (!isXml_) Write("\r\n");
  Indent(nodes_.size());
  if (isXml_) {
    Write(fmt::format("</{}>\r\n", node.name));
  } else {
    Write(node.isArray ? "]" : "}");
  }
}

void TWFhttpresource::WriteMember(std::string_view name, std::string_view text, bool isQuoted) {
  if (nodes_.empty()) return;
  BeginMember();
  lastWritten_ = Written::value;
  std::string& body = Output();
  if (isXml_) {
    body.append("<").append(name).append(">");
    AppendValue(body, text, isXml_);
    body.append("</").append(name).append(">\r\n");
    return;
  }
  if (!nodes_.back().isArray) body.append("\"").append(name).append("\": ");
  if (isQuoted) body += '"';
  AppendValue(body, text, isXml_);
  if (isQuoted) body += '"';
}

void TWFhttpresource::WriteValue(std::string_view name, const char* format, ...) {
  const bool isQuoted = format[0] != '#';
  std::va_list arguments;
  va_start(arguments, format);
  const std::string text = Format(format, arguments);
  va_end(arguments);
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
