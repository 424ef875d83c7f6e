#include "pages/frame/efw_panel_api.h"

#include "frameworklib/core/app.h"
#include "frameworklib/core/parameters/parm.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "pages/frame/panel_commands.h"

namespace {

/// Opens the keyboard, and returns the text that the operator has typed. Returns nothing when he has not
/// accepted his text. With `hidden` the keyboard shows dots.
std::optional<std::string> Ask(std::string_view prompt, bool hidden) {
  TWFparm answer("", "", nullptr, 0);
  if (!ThePanel->ShowKeyboard(prompt, answer, hidden)) return std::nullopt;
  return answer.GetText();
}

}  // namespace

void EfwPanelApi::GiveCommand(int id) {
  RunPanelCommand({.id = id});
}

bool EfwPanelApi::AskYesNo(std::string_view question, TWFatStop atStop) {
  constexpr int yes = 1;
  return ThePanel->ConfirmBox(question, {"<No>", "<Yes>"}, {}, atStop) == yes;
}

void EfwPanelApi::ShowMessage(std::string_view text) {
  ThePanel->InfoBox(text, {"Ok"});
}

std::optional<std::size_t> EfwPanelApi::AskChoice(std::string_view title,
                                                  const std::vector<std::string>& choices, int id,
                                                  TWFatStop atStop) {
  constexpr int rowHeight = 44;  // pixels
  // UI_ShowPopup opens the list at the place of a widget. When the caller names no control, this blank widget
  // takes its place. It lies in the upper half of the panel, because the list opens downwards.
  TWFwidget middle;
  middle.width = UI_GetScreenWidth() / 2;
  middle.x = middle.width / 2;
  middle.y = UI_GetScreenHeight() / 4;
  const int chosen =
      UI_ShowPopup(id != 0 ? &ThePanel->Widget(id) : &middle, title, choices, nullptr, rowHeight, atStop);
  // The popup counts the choices from 1, and answers 0 or -1 when nothing was chosen.
  if (chosen < 1) return std::nullopt;
  return static_cast<std::size_t>(chosen - 1);
}

std::optional<std::string> EfwPanelApi::AskText(std::string_view prompt) {
  return Ask(prompt, false);
}

std::optional<std::string> EfwPanelApi::AskPassword(std::string_view prompt) {
  return Ask(prompt, true);
}

std::optional<std::string> EfwPanelApi::AskNewPassword(std::string_view prompt,
                                                       std::string_view confirmPrompt) {
  const auto password = AskPassword(prompt);
  if (!password || password->empty()) return std::nullopt;
  const auto confirmation = AskPassword(confirmPrompt);
  if (confirmation == password) return password;
  // Without a second password the operator has given up, which is no error.
  if (confirmation) TheApp->RaiseErrorText(errorPasswordsDiffer, "");
  return std::nullopt;
}

bool EfwPanelApi::AcceptRestore(const TWFrestoreResult& result, std::string_view message) {
  if (result) return true;  // the backup was sound, and no file was left out
  // In the text "|" begins a new line.
  std::string text = result.replaced.empty() ? "Restore failed!" : "Restore completed in part.";
  if (!result.leftOut.empty()) text.append("|").append(message);
  ShowMessage(text);
  return !result.replaced.empty();
}
