#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

/// A translated text and, while the localisation is being checked, the colour that tells how it went
/// (0 otherwise; red in the lowest byte, then green, then blue).
struct TWFtranslated {
  std::string text;
  std::uint32_t colour = 0;
};

/// The language table. Texts for the operator hold keys in angle brackets ("<Password mismatch>"), each of
/// which is shown by its text in the chosen language. Loaded once before other threads ask; part of the
/// application object.
class TWFlanguages {
 public:
  /// Reads "Languages.csv" of the working folder; without it every key is shown as its own text.
  void LoadLanguages();
  /// Chooses the language; out of range: the nearest one.
  void SetLanguage(int index);
  [[nodiscard]] int Language() const { return current_; }

  [[nodiscard]] TWFtranslated Translate(std::string_view text) const;
  /// Whether the text has keys and the table has them all; an empty text needs none.
  [[nodiscard]] bool IsTranslated(std::string_view text) const;
  /// The text without its angle brackets, not translated.
  [[nodiscard]] static std::string StripBrackets(std::string_view text);

  /// "<Name>" of each language: the choices of the language parameter, and keys of the table.
  std::vector<std::string> languageNames;
  /// Colour the texts by whether their keys are in the table ("-check_localization").
  bool checkLocalization = false;

 private:
  struct TWFtranslation {
    std::string key;
    std::vector<std::string> texts;  ///< one per language
  };
  [[nodiscard]] const TWFtranslation* Find(std::string_view key) const;
  /// As Translate, but tells the colour even while the localisation is not being checked.
  [[nodiscard]] TWFtranslated LookUp(std::string_view text) const;

  std::vector<TWFtranslation> entries_;  ///< sorted by key; of equal keys the first counts
  plat::Shared<int> current_ = 0;
};
