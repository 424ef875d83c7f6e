#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "frameworklib/ui/controls/control.h"
#include "frameworklib/ui/window/command.h"
#include "platform/threads/shared.h"

class TWFwidget;
class TWFwnd;
class TWFwndApi;

/// What AddControls is told: one control, or a run of `count` controls that look alike and have consecutive
/// ids. Places and sizes are in grid units: a plain number counts cells of the panel's grid, and
/// TWFwndApi::InPixels(n) stands for n pixels.
struct TWFcontrolRun {
  int id = 0;
  std::string_view name = {};
  std::vector<std::string> captions = {};  ///< one for each control; the first stands in for missing ones
  std::string_view icon = {};
  std::uint32_t style = 0;
  double x = 0, y = 0, width = 0, height = 0;
  int count = 1;
  double stepX = 0, stepY = 0;  ///< the distance from one control of the run to the next
};

/// A row of a page's constant table, for pages that do not declare their controls by calls. The row stands
/// for one control, or for a run as in TWFcontrolRun. Only pages of the tests have such tables.
struct TWFdeclaration {
  int id = 0;
  int count = 1;
  std::uint32_t style = 0;
  double stepX = 0, stepY = 0;
  double x = 0, y = 0, width = 0, height = 0;
  const char* icon = "";
  const char* name = "";
  const char* caption = "";  ///< a run may have one caption for each control, separated by '|'
  /// Another table, whose controls take the place of this row. They are moved by `x` and `y` of this row. The
  /// row's `id` then names the control that the page shows selected.
  std::span<const TWFdeclaration> include = {};
};

/// One screen of the operator's interface. A page declares its controls, answers commands and keeps its
/// widgets up to date. Pages are made once, at the very beginning of the program, and live to its end.
///
/// All functions run on the GUI thread, with one exception. A command that takes long is handed to the
/// command thread, which calls OnCommand. On that thread OnCommand may also call GetWidget and change
/// widgets.
class TWFpage {
 public:
  /// Registers the page under its name. A command that may concern any page is offered to the pages in the
  /// order of their registration.
  explicit TWFpage(std::string_view name, std::span<const TWFdeclaration> declarations = {});
  virtual ~TWFpage();
  TWFpage(const TWFpage&) = delete;
  TWFpage& operator=(const TWFpage&) = delete;

  /// Returns all registered pages, in the order of their registration.
  [[nodiscard]] static const std::vector<TWFpage*>& All();
  /// Returns the page with that name; null when there is none.
  [[nodiscard]] static TWFpage* Find(std::string_view name);

  // What a page does of its own.
  /// Declares the page's controls by calls of the target's AddControls. The target is the page itself, or
  /// another page that embeds this page. In both cases an implementation first calls ClearControls of its own
  /// page, which removes what an earlier call has declared there. It must not clear another page, which may
  /// hold further controls. `outOfSight` is true when the page is built for web clients alone.
  virtual void DeclareControls(TWFpage& /*target*/, bool /*outOfSight*/) {}
  /// Makes the controls of the page's constant table, unless the page has controls already. Called after
  /// DeclareControls, so the table does not count for a page that declares its controls by calls.
  virtual void BuildControlTable();
  /// Draws what lies behind the controls. By default that is the skin's background.
  virtual void Draw(TWFwndApi& window);
  /// Called when the page is shown, once its widgets exist.
  virtual void OnEnter() {}
  /// Called when the page is no longer shown, while its widgets still exist. Also called after the page was
  /// built out of sight, without a call of OnEnter before. So an implementation must not count on OnEnter.
  virtual void OnLeave() {}
  /// Brings the page's widgets up to date. `timerTick` is true when the window's timer refreshes the page,
  /// which happens every 500 ms.
  virtual void Refresh(bool /*timerTick*/) {}
  /// Is offered a command, and returns true when the page has answered the command. A page can pass the
  /// command on to UI_CarryOut, which runs the page's handler on the right thread.
  virtual bool OnCommand(const TWFcommand& command) { return OnOtherCommand(command); }
  /// Is offered the commands that OnCommand has not answered. So a class can answer more commands than its
  /// base without replacing OnCommand.
  virtual bool OnOtherCommand(const TWFcommand& /*command*/) { return false; }

  // Declaring controls.
  void ClearControls();
  /// Adds one control or a run of them. Each control gets a name, by which layout files find it. The name
  /// ends with the control's id, which tells controls of the same name apart: "NAME (40)", "NAME+1 (41)".
  void AddControls(const TWFcontrolRun& run);
  /// Adds one control or a run of them, as AddControls does, but without the ids in the names: "NAME",
  /// "NAME+1". Layout files know some controls by such names.
  void AddControlsCopy(const TWFcontrolRun& run);
  /// Makes the page's controls those of its constant table, followed by those of `declarations`. A second
  /// call replaces what the first has appended. The function is for pages with a constant table, which only
  /// the tests have. On a page that declares its controls by calls, the function can drop these controls.
  void AppendDeclarations(std::span<const TWFdeclaration> declarations);
  /// Adds the controls of another page, such as a menu, to this page, and returns the other page. Both pages
  /// are then offered the commands, and both are refreshed. The control `presetId` is shown selected. Returns
  /// null, and adds nothing, when no page has the name. Does the same while pages are built out of sight,
  /// because every page is then built by itself.
  TWFpage* EmbedPage(std::string_view name, int presetId);
  [[nodiscard]] bool HasControl(int id) const;
  /// Change the names by which layout files find the controls. Return false when the page does not have one
  /// of the controls. Only tests call these two functions.
  bool SetControlName(int id, std::string_view name);
  bool SetControlNames(std::initializer_list<std::pair<int, std::string_view>> names);
  /// Takes out the controls whose id is out of range or declared twice, because the panel has only one widget
  /// for each id. For each of them the log gets a line that starts with `skippedControl`.
  void SkipUnusableControls();
  static constexpr const char* skippedControl = "Control skipped";

  // Where the page is shown.
  /// Returns the window that shows the page. That is the panel, unless the keyboard or a frame over the panel
  /// shows the page.
  [[nodiscard]] TWFwndApi& Window() const;
  /// Returns false while the page is only kept up to date for web clients. The page must not draw then,
  /// because its drawing would appear on the page that is shown.
  [[nodiscard]] bool IsShown() const;
  /// Returns the widget of a control from the window that shows the page. A page that is not shown gets only
  /// its own widgets. In place of any other widget it gets a blank one, which ignores all calls.
  [[nodiscard]] TWFwidget& GetWidget(int id);

  // A layout changes the places and styles of declared controls. It is made with the layout editor and
  // belongs to the skin, whose file "Layout/NAME.pld" keeps the layout of the page NAME.
  /// Reads the page's layout from its file. When the file is missing or has no usable line, the page keeps
  /// the layout that it has.
  void LoadLayout();
  /// Writes the page's layout into its file. Returns false when that failed.
  bool SaveLayout() const;
  /// Gives the controls in `table` the places, sizes and styles that the page's layout has for them. Controls
  /// that are not in the layout stay as they are.
  void ApplyLayout(std::vector<TWFcontrol>& table);
  /// Gives a control another place, size and style in the layout. Place and size are in grid units. The
  /// layout changes only those bits of a style that have a name in layout files.
  void SetLayoutOverride(int id, int x, int y, int width, int height, std::uint32_t style);
  /// Takes a control out of the layout. When the page is built again, the control is back at its declared
  /// place.
  void RemoveLayoutOverride(int id);
  [[nodiscard]] bool HasLayoutOverride(int id) const;

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] std::vector<TWFcontrol>& Controls() { return controls_; }
  /// Return how far the page's controls reach to the right and down, in grid units. Only controls that were
  /// added by AddControls or AddControlsCopy count, and not those of the page's constant table.
  [[nodiscard]] double Right() const { return right_; }
  [[nodiscard]] double Bottom() const { return bottom_; }

  int presetId = 0;  ///< the id of the control that is shown selected; 0 for none
  /// The size of the frame in which the page can be shown over the panel, in cells of the panel's grid. One
  /// cell is one grid unit. With 0 the frame is as large as the page's controls need.
  double floatingWidth = 0, floatingHeight = 0;
  /// The window that shows the page, or was the last to show or build it. Null before the first time.
  plat::Shared<TWFwnd*> owner = nullptr;

 private:
  /// The entry of one control in the page's layout.
  struct Override {
    int id = 0;  ///< 0 until ApplyLayout has found the control by its name
    std::string name;
    int x = 0, y = 0, width = 0, height = 0;  ///< in grid units
    std::uint32_t style = 0;
  };

  /// Returns `owner`, or the panel when the page has no owner yet.
  [[nodiscard]] TWFwnd& OwnerOrPanel() const;
  /// Adds the controls of a constant table to the page. The offsets, in grid units, are added to the places
  /// of the table's own controls, but not to those of a table that it includes.
  void ExpandDeclarations(std::span<const TWFdeclaration> declarations, double offsetX, double offsetY);
  [[nodiscard]] std::string LayoutPath() const;
  /// Returns a name with the id at its end, such as "NAME (40)".
  [[nodiscard]] static std::string WithId(std::string_view name, int id);
  /// Returns the name by which the layout file calls a control of the panel. The id is added when the current
  /// page has several controls with that name.
  [[nodiscard]] static std::string NameInLayout(int id);

  std::string name_;
  std::span<const TWFdeclaration> declarations_;  ///< the page's constant table; may be empty
  std::vector<TWFcontrol> controls_;
  double right_ = 0, bottom_ = 0;
  /// The embedded page that is declaring its controls into this page right now; else null.
  TWFpage* declaringPage_ = nullptr;
  std::vector<Override> overrides_;  ///< the page's layout
};

/// Returns the name that layout files give to the bits `mask` of a style. These bits are the font, the
/// alignment or a single flag. Returns an empty text when the bits have no name.
[[nodiscard]] std::string UI_StyleName(std::uint32_t style, std::uint32_t mask);
