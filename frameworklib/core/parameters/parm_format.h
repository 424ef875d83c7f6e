#pragma once

#include <string>
#include <string_view>

/// How a parameter shows its value: a printf format for one number or one text. Formats come from the
/// program's tables and from peers, so each is checked here, once, and printf never sees it.
class TWFparmFormat {
 public:
  enum class Argument { number, text };

  TWFparmFormat() : TWFparmFormat("%s", Argument::text, "%s") {}
  /// `plain` takes the place of an empty format and of one that does not fit its argument.
  TWFparmFormat(std::string_view format, Argument argument, std::string_view plain);

  [[nodiscard]] std::string Show(double number) const;
  [[nodiscard]] std::string Show(const std::string& text) const;
  /// The number alone with its decimals, without signs, blanks and texts that the format adds.
  [[nodiscard]] std::string Number(double number) const;

  /// A format that begins with '-' shows numbers negated.
  [[nodiscard]] bool Negates() const { return source_.starts_with('-'); }
  /// The printf format.
  [[nodiscard]] const std::string& Source() const { return source_; }

 private:
  bool Split(std::string_view format);

  Argument argument_;
  std::string source_;
  std::string before_, conversion_, after_;
  std::string bareConversion_;  ///< without flags and width
};
