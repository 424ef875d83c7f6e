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
/// CommandTable, and keeps its widgets up to date with plain calls in Refresh.
///
/// What the layout depends on is noted in Declare and compared in Refresh:
///   if (JobState != declaredJobState_) return Redisplay();
/// A live value goes into its control by TWFwidget::ShowText. SetText would write it into a field's parameter
/// too, over what the operator is typing.
///
/// GUI thread, but for the rows of the table that take time.
class OperatorPage : public TWFpage {
 public:
  using enum TWFwork;

  explicit OperatorPage(std::string_view name) : TWFpage(name) {}

  void DeclareControls(TWFpage& target, bool embedded) final;

  /// For OnCommand. Tells the browsers of a command that the table has; others go to OnOtherCommand.
  bool RunCommand(const TWFcommand& command, CommandTable table);

  /// For Refresh: gives each control that was declared with `Shows` its status as its state.
  void ShowStatus(const std::function<int(StatusCode)>& readStatus);

  // The page's widgets, in whatever window shows it. An id that it has not declared does no harm.
  void Enable(bool enable, std::initializer_list<ControlRange> ids);
  void Show(bool show, std::initializer_list<ControlRange> ids);

  /// In rows.
  struct ScrollRange {
    int total, visible;
    int position = 0;  ///< the first one shown; held inside the range
    int pageStep = 0;  ///< 0: those that are visible
  };
  /// Of the scroll bar ID_SCROLL, which starts empty whenever the page is displayed.
  void SetScrollRange(ScrollRange range);
  [[nodiscard]] int ScrollPosition() { return GetWidget(ID_SCROLL).scrollPosition; }

 private:
  /// Called anew whenever the page is displayed, or built out of sight for a browser.
  virtual void Declare(PageBuilder& page) = 0;

  std::vector<PageBuilder::Status> statuses_;
};

/// Declares the shown page anew, and draws it. Any thread.
void Redisplay();

/// Of the operator who is logged in: levelNone to levelDeveloper. Any thread.
[[nodiscard]] int UserLevel();
