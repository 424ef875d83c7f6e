#pragma once

#include <string>
#include <string_view>

/// Texts as the web writes them. Any thread may call.

/// A text as it stands in a page or inside a quoted attribute there. Every value that is no constant needs
/// it.
[[nodiscard]] std::string HTTP_EscapeHtml(std::string_view text);
/// A text as it stands inside a quoted JavaScript string, which may itself stand in an attribute.
[[nodiscard]] std::string HTTP_EscapeScript(std::string_view text);

/// Copies the first line of a text, without its end (LF or CR LF), and returns what follows it.
[[nodiscard]] std::string_view HTTP_CopyLine(std::string_view text, std::string& line);

/// '+' is a blank, '%' with two hexadecimal digits a byte; all else stays.
[[nodiscard]] std::string HTTP_UrlDecode(std::string_view text);
[[nodiscard]] std::string HTTP_UrlEncode(std::string_view text);
/// As HTTP_UrlEncode, but slashes stay. A client's path is logged in this form, so that it can't pass for
/// anything else.
[[nodiscard]] std::string HTTP_UrlEncodePath(std::string_view path);

/// Decodes a text up to its first zero byte. Padding and foreign characters count as zero bits, and a torn
/// group at the end is left out.
[[nodiscard]] std::string HTTP_Base64Decode(std::string_view text);
