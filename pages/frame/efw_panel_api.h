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

/// True while the panel shows the job's speed in m²/h, false for m/h. A touch on the speed changes between
/// the two.
inline plat::Shared<bool> SpeedAsArea;

/// What the program's own main panel, EfwPanel, offers to the pages. What every panel of the framework offers
/// is called through ThePanel instead. This header needs no Qt. GUI thread, unless a function says otherwise.
class EfwPanelApi {
 public:
  /// Gives the main panel a command without offering it to the pages first, as in
  /// `GiveCommand(ID_LOCALMODEPAGE)`.
  static void GiveCommand(int id);

  /// Asks the operator a question, and returns true when he answers "Yes". Returns false when he answers
  /// "No", and also when the question was closed by the program's end or by a stop of the machine. `atStop`
  /// tells whether a stop closes the question.
  [[nodiscard]] static bool AskYesNo(std::string_view question, TWFatStop atStop = TWFatStop::stays);
  /// Shows a text, and returns when the operator has closed it.
  static void ShowMessage(std::string_view text);

  /// Lets the operator choose from a list, and returns the place of his choice, counted from 0. Returns
  /// nothing when the list was closed without a choice. The list opens at the control `id`, or in the middle
  /// of the panel when `id` is 0. `atStop` tells whether a stop of the machine closes the list.
  [[nodiscard]] static std::optional<std::size_t> AskChoice(std::string_view title,
                                                            const std::vector<std::string>& choices,
                                                            int id = 0, TWFatStop atStop = TWFatStop::stays);
  /// Lets the operator type a text, and returns it. Returns nothing when he has closed the keyboard without
  /// accepting his text.
  [[nodiscard]] static std::optional<std::string> AskText(std::string_view prompt);
  /// Does the same as AskText, but shows the typed characters as dots.
  [[nodiscard]] static std::optional<std::string> AskPassword(std::string_view prompt);
  /// Lets the operator type a new password twice, and returns it. Returns nothing when he gives up, or when
  /// the two differ, which also raises an error. An empty password counts as giving up, because the login
  /// asks for no name: an account with an empty password would let everybody in.
  [[nodiscard]] static std::optional<std::string> AskNewPassword(std::string_view prompt,
                                                                 std::string_view confirmPrompt);
  /// Tells the operator when a restore has failed or has left out files. `message` names these files. Returns
  /// false when the restore has failed and no file was replaced. Returns true when any file was replaced,
  /// because the program then has to start anew with the restored files.
  [[nodiscard]] static bool AcceptRestore(const TWFrestoreResult& result, std::string_view message);

  /// Declares the jog cross on a page: four arrows, with the house button between them. `x` and `y` are the
  /// cross's top left corner, and `cell` is the size of an arrow, all in cells of the panel's grid. With
  /// `withFeed` the cross also has the buttons that start and stop the media feed. While the media is fed,
  /// two buttons for the feed's speed then stand in place of the arrows up and down. The panel answers and
  /// refreshes all these buttons.
  static void AddJogButtons(PageBuilder& page, double x, double y, double cell, bool withFeed);

  /// The sizes of an ink drop's picture: 20 x 28 pixels, 40 x 35 pixels, and the picture's own size.
  enum class DropSize { small, medium, natural };
  /// Returns the name of the picture of an ink drop in the given colour, which is a place in
  /// `inkColourTable`. Returns an empty name for the colour "Unused" and for unknown ones.
  [[nodiscard]] static std::string InkDropPicture(int colour, DropSize size);
  /// Shows the drops of the inks (ID_INK1), and lets those blink whose ink is running out. To be called in a
  /// page's Refresh, with the `timerTick` that Refresh gets.
  static void DrawInkStatus(bool timerTick);
  /// Returns the colour of the lamp that shows how the head in this place is. Column and row count from 0.
  [[nodiscard]] static PageLamp HeadLamp(int column, int row);
  /// Draws the map of the heads, with a lamp for each head, into the panel's lower right corner. With `draw`
  /// false the map is taken away. To be called in the Refresh of a page that is shown.
  static void DrawHeadsMap(bool draw);
  /// Shows by the button's lamp where the heads are. The lamp is green while they are capped, yellow while
  /// they are on their way, and off when they are free. To be called in a page's Refresh.
  static void ShowCapping(TWFwidget& button);
  /// Returns the background picture of the start-up page, which depends on the machine's model.
  [[nodiscard]] static TWFimage BootBackground();

  /// Makes the dryer's program, which runs beside this one, take its own panel away. That panel lies over the
  /// lower part of the operating pages. The caller then has to display the page anew, because the pages leave
  /// room for that panel while it is shown. Any thread.
  static void HideDryerPanel();
  /// Returns true when the machine has a pressure roll, and nothing forbids to lower it now.
  [[nodiscard]] static bool IsPressureRollUsable();
  /// Returns true when the state of the machine allows a cleaning of the heads now.
  [[nodiscard]] static bool MayClean();
  /// Returns true when the heads of this ink can be cleaned. The ink then is in use and not out of service,
  /// and its main tank is not on its reserve. `colour` counts the inks from 0.
  [[nodiscard]] static bool MayCleanColour(int colour);
};
