#pragma once

#include <initializer_list>
#include <string_view>

class TWFhttpresource;

// A table in a panel of its own. On a phone it scrolls sideways there.

void BeginWideTable(TWFhttpresource& page, std::string_view htmlTitle, std::string_view glyph = {});
void WriteTitles(TWFhttpresource& page, std::initializer_list<std::string_view> htmlTitles);
void EndWideTable(TWFhttpresource& page);
