#pragma once

#include <string>
#include <string_view>

/// The form in which a parameter shows its value: a printf format for one number or one text, such as "%.1lf
/// mm". Formats come from the program's tables and also from peers. The constructor therefore checks the
/// format and takes it apart, and only the checked conversion ("%.1f") is ever carried out.
class TWFparmFormat {
 public:
  /// What the format shows.
  enum class Argument { number, text };

  /// Makes a format that shows a text as it is.
  TWFparmFormat() : TWFparmFormat("%s", Argument::text, "%s") {}
  /// Uses `plain` in place of a format that is empty or does not fit its argument.
  TWFparmFormat(std::string_view format, Argument argument, std::string_view plain);

  // Both functions return the value in this form, in at most 63 bytes.
  [[nodiscard]] std::string Show(double number) const;
  [[nodiscard]] std::string Show(const std::string& text) const;
  /// Returns the number alone, with the decimals of the format. The format's texts, signs and blanks are left
  /// out.
  [[nodiscard]] std::string Number(double number) const;

  /// Returns true when the parameter shows its number with the opposite sign. Its format then begins with
  /// '-'.
  [[nodiscard]] bool Negates() const { return source_.starts_with('-'); }
  /// Returns the whole printf format.
  [[nodiscard]] const std::string& Source() const { return source_; }

 private:
  /// Takes a format apart into the members below. Returns false when it is no safe format for the argument.
  bool Split(std::string_view format);

  Argument argument_;
  std::string source_;
  std::string before_, conversion_, after_;  ///< the conversion, such as "%.1f", and the texts around it
  std::string bareConversion_;               ///< the conversion without flags and width
};
