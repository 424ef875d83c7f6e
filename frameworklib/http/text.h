#pragma once

#include <string>
#include <string_view>

// Conversions of texts for web pages and addresses. Any thread may call.

/// Returns the text in the form that shows it unchanged in an HTML page, also inside a quoted attribute.
/// Every value that is not a constant has to be escaped like this, as it could hold HTML of its own.
[[nodiscard]] std::string HTTP_EscapeHtml(std::string_view text);
/// Returns the text in the form in which it can stand inside a quoted JavaScript string, even if that script
/// stands in an attribute of an HTML page.
[[nodiscard]] std::string HTTP_EscapeScript(std::string_view text);

/// Copies the first line of a text into `line`, without its line break and any other CR. Returns the rest of
/// the text.
[[nodiscard]] std::string_view HTTP_CopyLine(std::string_view text, std::string& line);

/// Decodes a text from a web address. '+' becomes a blank, and '%' with two hexadecimal digits becomes the
/// byte of that value. Everything else stays.
[[nodiscard]] std::string HTTP_UrlDecode(std::string_view text);
/// Encodes a text for a web address. Letters, digits and "-_.~" stay, and every other byte becomes '%' with
/// two hexadecimal digits.
[[nodiscard]] std::string HTTP_UrlEncode(std::string_view text);
/// Encodes a text as HTTP_UrlEncode does, but leaves its slashes. The log shows the paths that clients ask
/// for in this form, so that nobody can forge a line of the log by a path.
[[nodiscard]] std::string HTTP_UrlEncodePath(std::string_view path);

/// Decodes a text from Base64. A character that is no Base64 digit counts as six zero bits. So the padding
/// '=' becomes zero bytes. The result does not hold the padding, because it ends before the first zero byte.
/// When the last group has fewer than four characters, it is left out.
[[nodiscard]] std::string HTTP_Base64Decode(std::string_view text);
