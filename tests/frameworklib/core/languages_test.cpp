/*
 * Checks how bracketed keys in a text are replaced from Languages.csv, first with small tables,
 * then with the table that is shipped. LoadLanguages() takes no path, so the tests that call it
 * first make a TemporaryFolder and put the table there. SetLanguage() then picks the column that
 * Translate() reads. The last two tests guard the shipped table: one its shape, the other that it
 * covers the texts TextsIn() finds in the sources.
 */
#include "frameworklib/core/languages.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <string>
#include <vector>

#include "support/host/temporary_folder.h"

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Languages, TranslateTheKeysOfAText) {
  const TemporaryFolder folder;
  // Both separators and both line ends are accepted, and the last row needs no line end. The first
  // row names the languages, and its empty field between two commas gives no name. Of the two Stop
  // rows the first one counts.
  folder.write("Languages.csv",
               "\xEF\xBB\xBF"
               "English;Italiano,,German\r\n"
               "English;Italiano;Deutsch\r\n"
               "Start#menu,Avvio\r\n"
               "Stop;Arresto;Halt;no language\r\n"
               "Stop;second line of this key\r\n"
               "Ready|to print;Pronto|a stampare;\r\n"
               "Closed;Chiuso;Zu\xFC\n"  // saved by an old editor
               "Open;Già aperto;Offen");
  TWFlanguages languages;
  languages.LoadLanguages();
  EXPECT_THAT(languages.languageNames, ElementsAre("<English>", "<Italiano>", "<German>"));

  const struct {
    const char* text;
    const char* english;
    const char* italian;
    // A field that is empty or absent falls back to the key: Start#menu has no third field, so
    // German shows Start.
    const char* german;
  } cases[] = {
      {"<Start#menu>", "Start", "Avvio", "Start"},
      {"1|<Stop>, <Open>.", "1|Stop, Open.", "1|Arresto, Già aperto.", "1|Halt, Offen."},
      {"<Ready|to print>", "Ready\nto print", "Pronto\na stampare", "Ready\nto print"},
      {"<Not|there> <Stop>", "Not\nthere Stop", "Not\nthere Arresto", "Not\nthere Halt"},
      {"<German> <English>", "Deutsch - German English", "Deutsch - German English",
       "Deutsch - German English"},
      {"<Closed>", "Closed", "Chiuso", "Zuü"},
      {"<Stop> a|b <c", "<Stop> a|b <c", "<Stop> a|b <c", "<Stop> a|b <c"},
      {"20 \xB0 <Stop>", "20 ° Stop", "20 ° Arresto", "20 ° Halt"},
      {"", "", "", ""},
  };
  for (const auto& [text, english, italian, german] : cases) {
    languages.SetLanguage(-1);
    EXPECT_EQ(languages.Translate(text).text, english);
    languages.SetLanguage(1);
    EXPECT_EQ(languages.Translate(text).text, italian);
    // Only indexes 0 to 2 exist. 7 ends at the last language, just as -1 above ends at the first.
    languages.SetLanguage(7);
    EXPECT_EQ(languages.Translate(text).text, german);
  }
  EXPECT_EQ(TWFlanguages::StripBrackets("1|<Stop> >"), "1|Stop ");
}

TEST(Languages, ColourTextsWhileTheLocalisationIsChecked) {
  const TemporaryFolder folder;
  folder.write("Languages.csv", "English\nEnglish\nStop\n");
  TWFlanguages languages;
  languages.LoadLanguages();
  EXPECT_EQ(languages.Translate("<Missing>").colour, 0u);

  languages.checkLocalization = true;
  // With the check on, the colour tells the cases apart: all keys found, a key missing or a
  // bracket left open, and no key at all.
  EXPECT_EQ(languages.Translate("a <Stop>").colour, 0x010101u);
  EXPECT_EQ(languages.Translate("<Missing> <Stop>").colour, 0x0000FFu);
  EXPECT_EQ(languages.Translate("<Stop> <Stop").colour, 0x0000FFu);
  EXPECT_EQ(languages.Translate("Stop").colour, 0x0064A0u);
}

TEST(Languages, ShowTheKeysWithoutATable) {
  const TemporaryFolder folder;
  TWFlanguages languages;
  for (const char* content : {"", ";;\n;\nStop;Arresto\n"}) {
    // Empty content writes no file, so that round loads without a table; the other has a first row
    // without a single name.
    if (*content) folder.write("Languages.csv", content);
    languages.LoadLanguages();
    languages.SetLanguage(1);
    EXPECT_EQ(languages.Language(), 0);
    EXPECT_THAT(languages.languageNames, IsEmpty());
    EXPECT_EQ(languages.Translate("<Stop> 1").text, "Stop 1");
  }
}

// A separator inside a text or a key entered twice would show wrong texts without any other sign.
TEST(Languages, ShipATableWithOneTextPerLanguage) {
  std::ifstream table(DATA_FOLDER "/Languages.csv");
  ASSERT_TRUE(table);
  std::string line;
  std::getline(table, line);
  const auto separators = [](const std::string& text) {
    return std::ranges::count_if(text, [](char c) { return c == ';' || c == ','; });
  };
  const auto expected = separators(line);
  std::getline(table, line);
  EXPECT_EQ(separators(line), expected);

  std::set<std::string> keys;
  while (std::getline(table, line)) {
    EXPECT_EQ(separators(line), expected) << line;
    // insert() reports false for a key that is already in the set, which is how a duplicate row
    // shows.
    EXPECT_TRUE(keys.insert(line.substr(0, line.find(';'))).second) << line;
  }
  // A table without rows would pass the loop above unnoticed; one known key rules that out.
  EXPECT_TRUE(keys.contains("Password mismatch"));
}

/// The texts for the operator in a source file. Not those that are put together at run time, nor one with a
/// comma, which the table cannot hold.
std::vector<std::string> TextsIn(const std::filesystem::path& source) {
  static const std::regex text("<[A-Z][^<>,;%{\"]*>");
  std::vector<std::string> texts;
  std::ifstream file(source);
  for (std::string line; std::getline(file, line);) {
    if (line.find('"') == line.npos) continue;
    for (std::sregex_iterator found(line.begin(), line.end(), text), end; found != end; ++found) {
      // An odd number of quotes before the match means that a string is open there. In f("a",
      // B<Stop>) two quotes precede it, so it is skipped.
      const bool isQuoted = std::count(line.cbegin(), (*found)[0].first, '"') % 2 == 1;
      if (isQuoted) texts.push_back(found->str());
    }
  }
  return texts;
}

// One that is missing shows in English, without any other sign.
TEST(Languages, ShipATranslationOfEachTextInTheSources) {
  const TemporaryFolder folder;
  // The temporary folder is the current one, and LoadLanguages() looks there.
  std::filesystem::copy(DATA_FOLDER "/Languages.csv", ".");
  TWFlanguages languages;
  languages.LoadLanguages();
  const std::filesystem::path sources = DATA_FOLDER "/../..";
  for (const char* part : {"drivers", "frameworklib", "heads", "machine", "pages", "printing"}) {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(sources / part)) {
      if (entry.path().extension() != ".cpp" && entry.path().extension() != ".h") continue;
      for (const std::string& text : TextsIn(entry.path())) {
        EXPECT_TRUE(languages.IsTranslated(text)) << text << " in " << entry.path();
      }
    }
  }
}
