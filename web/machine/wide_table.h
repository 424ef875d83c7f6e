#pragma once

#include <initializer_list>
#include <string_view>

class TWFhttpresource;

// These functions write a table in a frame of its own. When the table is wider than the screen, as on a
// phone, it scrolls sideways inside the frame.

void BeginWideTable(TWFhttpresource& page, std::string_view htmlTitle, std::string_view glyph = {});
void WriteTitles(TWFhttpresource& page, std::initializer_list<std::string_view> htmlTitles);
void EndWideTable(TWFhttpresource& page);
