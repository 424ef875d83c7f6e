#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

/// A translated text. With the switch "-check_localization" `colour` tells whether all parts of the text
/// could be translated. Otherwise `colour` is 0, and the text is shown in its usual colour. The lowest byte
/// of `colour` is red, then come green and blue.
struct TWFtranslated {
  std::string text;
  std::uint32_t colour = 0;
};

/// The table of all translations. In a text for the operator the pieces to translate stand in angle brackets
/// ("<Password mismatch>"). Each of them is a key of the table, which has one text for it in each language.
/// The table is loaded once, before other threads use it. Part of the application object.
class TWFlanguages {
 public:
  /// Reads the table from "Languages.csv" in the working folder. Without that file every key is shown as its
  /// own text.
  void LoadLanguages();
  /// Chooses the language by its place in `languageNames`. An index that is too low or too high gives the
  /// first or last language.
  void SetLanguage(int index);
  [[nodiscard]] int Language() const { return current_; }

  /// Returns the text in the chosen language, without the angle brackets.
  [[nodiscard]] TWFtranslated Translate(std::string_view text) const;
  /// Returns true when the text has keys and the table holds all of them. Also returns true for an empty
  /// text.
  [[nodiscard]] bool IsTranslated(std::string_view text) const;
  /// Returns the text without its angle brackets, but does not translate it.
  [[nodiscard]] static std::string StripBrackets(std::string_view text);

  /// The names of the languages, each in angle brackets, as the operator chooses from them. They are keys of
  /// the table too.
  std::vector<std::string> languageNames;
  /// True with the switch "-check_localization". Texts then have colours that show whether the table holds
  /// their keys.
  bool checkLocalization = false;

 private:
  /// One line of the table.
  struct TWFtranslation {
    std::string key;
    std::vector<std::string> texts;  ///< one per language
  };
  /// Returns the line of that key, or null when the table has none.
  [[nodiscard]] const TWFtranslation* Find(std::string_view key) const;
  /// Translates the keys of the text, which are its pieces in angle brackets, and takes over the rest as it
  /// is. The colour of the result tells whether the table holds all keys. With the switch
  /// "-check_localization" the panel shows the text in this colour, so that missing translations can be seen.
  /// Without the switch Translate drops the colour.
  [[nodiscard]] TWFtranslated LookUp(std::string_view text) const;

  /// The lines of the table, sorted by key. When a key is there twice, the first line counts.
  std::vector<TWFtranslation> entries_;
  /// The chosen language, as an index into `languageNames`.
  plat::Shared<int> current_ = 0;
};
