#pragma once

#include <optional>
#include <string>
#include <string_view>

/// What pages call of the print engine's panel beyond ThePanel, without Qt. GUI thread.
class EfwPanelApi {
 public:
  /// Gives the panel a command, past the pages: `GiveCommand(ID_LOCALMODEPAGE)`.
  static void GiveCommand(int id);

  /// False also when the program ends before the operator has answered.
  [[nodiscard]] static bool AskYesNo(std::string_view question);
  static void ShowMessage(std::string_view text);

  /// None when the keyboard was closed without an answer.
  [[nodiscard]] static std::optional<std::string> AskText(std::string_view prompt);
  /// The same, shown as dots.
  [[nodiscard]] static std::optional<std::string> AskPassword(std::string_view prompt);
  /// A new password, typed twice. None too when the two differ, which is raised as an error. An empty one
  /// counts as cancelled: the login asks for no name, so it would let everybody in.
  [[nodiscard]] static std::optional<std::string> AskNewPassword(std::string_view prompt,
                                                                 std::string_view confirmPrompt);
};
