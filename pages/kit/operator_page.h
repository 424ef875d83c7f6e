#pragma once

#include <functional>
#include <initializer_list>
#include <string_view>
#include <vector>

#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "pages/kit/command_table.h"
#include "pages/kit/page_builder.h"

/// The base of the operator's pages. A page declares its controls with a PageBuilder, answers commands by a
/// CommandTable, and keeps its controls up to date in Refresh.
///
/// Which controls a page has is decided in Declare, and can depend on values of the machine. The page notes
/// these values in Declare, and compares them in Refresh. When a value has changed, the page is built anew.
/// Here `declaredJobState_` is a member in which the page has noted the state of the job:
///   if (JobState != declaredJobState_) return Redisplay();
///
/// A control shows a changing value by TWFwidget::ShowText. SetText would also write the value into the
/// parameter of a field, over what the operator is typing.
///
/// All functions run on the GUI thread, except the handlers of the kinds `takesTime` and `waitsForTurn`,
/// which run on the command thread.
class OperatorPage : public TWFpage {
 public:
  using enum TWFwork;

  explicit OperatorPage(std::string_view name) : TWFpage(name) {}

  void DeclareControls(TWFpage& target, bool outOfSight) final;

  /// Answers the command by the table, and then tells the browsers that follow the program to look for
  /// changed parameters. Hands a command that no row has answered to OnOtherCommand. Returns true when the
  /// command is answered. To be called in OnCommand.
  bool RunCommand(const TWFcommand& command, CommandTable table);

  /// Shows the machine's status in all controls that were declared with `Shows`: what `readStatus` returns
  /// for a control's code becomes the control's state. To be called in Refresh.
  void ShowStatus(const std::function<int(StatusCode)>& readStatus);

  // Enable enables or disables the page's controls with these ids. The operator can't use a disabled control.
  // Show shows or hides the controls. Both functions work in whatever window shows the page, and ignore an id
  // that no control has at the moment.
  void Enable(bool enable, std::initializer_list<ControlRange> ids);
  void Show(bool show, std::initializer_list<ControlRange> ids);

  /// What a scroll bar scrolls, counted in rows of the list.
  struct ScrollRange {
    int total, visible;
    int position = 0;  ///< the first visible row; a position beyond the end becomes the last possible one
    int pageStep = 0;  ///< how far a touch beside the thumb scrolls; 0: by all visible rows
  };
  /// Tells the page's scroll bar ID_SCROLL what it scrolls. To be called again whenever the page was
  /// displayed, because its scroll bar then is empty.
  void SetScrollRange(ScrollRange range);
  /// Returns the first visible row.
  [[nodiscard]] int ScrollPosition() { return GetWidget(ID_SCROLL).scrollPosition; }

 private:
  /// Declares the page's controls. Called each time the page is built: when it is displayed, when another
  /// page embeds it, and when it is built out of sight for a browser.
  virtual void Declare(PageBuilder& page) = 0;

  /// The controls that show a status of the machine, as they were declared last.
  std::vector<PageBuilder::Status> statuses_;
};

/// Makes the panel build its present page anew, so that the page can declare other controls than before. Any
/// thread.
void Redisplay();

/// Returns the access level of the operator who is logged in, from levelNone to levelDeveloper. Any thread.
[[nodiscard]] int UserLevel();
