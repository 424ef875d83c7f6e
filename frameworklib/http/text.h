#pragma once

#include <string>
#include <string_view>

/// Texts as the web writes them. Any thread may call.

/// What a page shows of values that are no constants, as text or inside a quoted attribute.
[[nodiscard]] std::string HTTP_EscapeHtml(std::string_view text);
/// The same inside a quoted JavaScript string, which may itself stand in an attribute.
[[nodiscard]] std::string HTTP_EscapeScript(std::string_view text);

/// Copies the first line of a text, without its end (LF or CR LF), and returns what follows it.
[[nodiscard]] std::string_view HTTP_CopyLine(std::string_view text, std::string& line);

/// '+' is a blank, '%' with two hexadecimal digits a byte; all else stays.
[[nodiscard]] std::string HTTP_UrlDecode(std::string_view text);
[[nodiscard]] std::string HTTP_UrlEncode(std::string_view text);
/// The same, but slashes stay. So a client's path goes into the log, where it must not pass for anything
/// else.
[[nodiscard]] std::string HTTP_UrlEncodePath(std::string_view path);

/// Up to the first zero byte, as which padding and foreign characters count. A torn group at the end is left
/// out.
[[nodiscard]] std::string HTTP_Base64Decode(std::string_view text);
