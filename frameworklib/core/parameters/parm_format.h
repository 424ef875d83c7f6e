#pragma once

#include <string>
#include <string_view>

/// The form in which a parameter shows its value. This is a printf format for one number or one text, such as
/// "%.1lf mm". Formats come from the program's tables and also from peers. The constructor therefore checks
/// the format and takes it apart, and only the checked conversion ("%.1f") is ever carried out.
class TWFparmFormat {
 public:
  /// What the format shows.
  enum class Argument { number, text };

  /// Makes a format that shows a text as it is.
  TWFparmFormat() : TWFparmFormat("%s", Argument::text, "%s") {}
  /// Uses `plain` in place of a format that is empty, or not safe to use for a value of the kind `argument`.
  TWFparmFormat(std::string_view format, Argument argument, std::string_view plain);

  // Both functions return the value in this form, in at most 63 bytes. A format that has no place for such a
  // value shows only its own texts.
  [[nodiscard]] std::string Show(double number) const;
  [[nodiscard]] std::string Show(const std::string& text) const;
  /// Returns the number alone, with the decimals of the format. The format's texts are left out, and so are
  /// any '+', blanks or zeros that the format puts in front.
  [[nodiscard]] std::string Number(double number) const;

  /// Returns true when the parameter shows its number with the opposite sign. Its format then begins with
  /// '-', as in "-%.0lf", which shows 780 as "-780".
  [[nodiscard]] bool Negates() const { return source_.starts_with('-'); }
  /// Returns the whole printf format.
  [[nodiscard]] const std::string& Source() const { return source_; }

 private:
  /// Takes a format apart into its conversion, such as "%.1f", and the texts before and after the conversion.
  /// Returns false when the format is not safe to use. A safe format asks printf for one value at most, and
  /// the value is of the kind `argument_`. The width and the precision of a safe format have two digits at
  /// most.
  bool Split(std::string_view format);

  Argument argument_;
  std::string source_;
  std::string before_, conversion_, after_;  ///< the conversion, such as "%.1f", and the texts around it
  std::string bareConversion_;               ///< the conversion without flags and width, as Number uses it
};
