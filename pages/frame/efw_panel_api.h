#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/drawing/image.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "model/words/dryer_panel.h"
#include "pages/kit/page_builder.h"
#include "platform/threads/shared.h"

class TWFwidget;
struct TWFrestoreResult;

/// The job's speed is shown in m²/h; a touch on it changes that.
inline plat::Shared<bool> SpeedAsArea;

/// What pages call of the print engine's panel beyond ThePanel, without Qt. GUI thread.
class EfwPanelApi {
 public:
  /// Gives the panel a command, past the pages: `GiveCommand(ID_LOCALMODEPAGE)`.
  static void GiveCommand(int id);

  /// False also when the program ends before the operator has answered, or a stop of the machine has closed
  /// the question.
  [[nodiscard]] static bool AskYesNo(std::string_view question, TWFatStop atStop = TWFatStop::stays);
  static void ShowMessage(std::string_view text);

  /// The place of the choice, from 0; none when the list was dismissed. It opens at that control, or without
  /// one in the middle of the panel.
  [[nodiscard]] static std::optional<std::size_t> AskChoice(std::string_view title,
                                                            const std::vector<std::string>& choices,
                                                            int id = 0, TWFatStop atStop = TWFatStop::stays);
  /// None when the keyboard was closed without an answer.
  [[nodiscard]] static std::optional<std::string> AskText(std::string_view prompt);
  /// The same, shown as dots.
  [[nodiscard]] static std::optional<std::string> AskPassword(std::string_view prompt);
  /// A new password, typed twice. None too when the two differ, which is raised as an error. An empty one
  /// counts as cancelled: the login asks for no name, so it would let everybody in.
  [[nodiscard]] static std::optional<std::string> AskNewPassword(std::string_view prompt,
                                                                 std::string_view confirmPrompt);
  /// Tells the operator of a restore that has failed or left out files, which its `message` names. False when
  /// nothing was replaced: after a restore in part the program has to go on as after a complete one.
  [[nodiscard]] static bool AcceptRestore(const TWFrestoreResult& result, std::string_view message);

  /// For Declare: the jog cross, three cells wide and high. `withFeed`: also the two buttons that start and
  /// stop the feed, and those for its speed while it runs. The panel answers and refreshes all of them.
  static void AddJogButtons(PageBuilder& page, double x, double y, double cell, bool withFeed);

  enum class DropSize { small, medium, natural };
  /// The name of a colour code's picture; empty for "Unused".
  [[nodiscard]] static std::string InkDropPicture(int colour, DropSize size);
  /// For Refresh: lets the drops ID_INK1 blink whose ink is low.
  static void DrawInkStatus(bool timerTick);
  /// How the head in that place is.
  [[nodiscard]] static PageLamp HeadLamp(int column, int row);
  /// For Refresh of a page that is shown: draws those lamps into the lower right corner, or takes them away.
  static void DrawHeadsMap(bool draw);
  /// For Refresh: the button's lamp is green while the heads are capped, and yellow on the way.
  static void ShowCapping(TWFwidget& button);
  /// Of the machine's model.
  [[nodiscard]] static TWFimage BootBackground();

  /// Has the dryer program take its panel away. The page is still to be displayed anew. Any thread.
  static void HideDryerPanel();
  /// The machine has one, and nothing forbids lowering it.
  [[nodiscard]] static bool IsPressureRollUsable();
  /// Nothing forbids a cleaning now.
  [[nodiscard]] static bool MayClean();
  /// It is in use and enabled, and its main tank is not on reserve.
  [[nodiscard]] static bool MayCleanColour(int colour);
};
