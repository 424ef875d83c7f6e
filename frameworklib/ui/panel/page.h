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

/// For AddControls: one control, or `count` of them with ids that follow each other.
struct TWFcontrolRun {
  int id = 0;
  std::string_view name = {};
  std::vector<std::string> captions = {};  ///< one for each; a missing one repeats the first
  std::string_view icon = {};
  std::uint32_t style = 0;
  double x = 0, y = 0, width = 0, height = 0;
  int count = 1;
  double stepX = 0, stepY = 0;
};

/// A row of a page's constant table: one control, or a run of them.
struct TWFdeclaration {
  int id = 0;
  int count = 1;
  std::uint32_t style = 0;
  double stepX = 0, stepY = 0;
  double x = 0, y = 0, width = 0, height = 0;
  const char* icon = "";
  const char* name = "";
  const char* caption = "";  ///< of a run: one for all, or one for each, separated by '|'
  /// Another table in place of a control, moved to x, y; its control `id` is shown selected.
  std::span<const TWFdeclaration> include = {};
};

/// One screen of the operator's interface. It declares its controls, answers commands and keeps its widgets
/// up to date. Pages are made once, before the program starts up, and live to its end. All operations run on
/// the GUI thread, with one exception: a command that takes time is handed over to the command thread, and
/// OnCommand answers it there, with whatever it calls to reach its widgets.
class TWFpage {
 public:
  /// Registers the page; the order of registration is the order in which pages are offered commands.
  explicit TWFpage(std::string_view name, std::span<const TWFdeclaration> declarations = {});
  virtual ~TWFpage();
  TWFpage(const TWFpage&) = delete;
  TWFpage& operator=(const TWFpage&) = delete;

  [[nodiscard]] static const std::vector<TWFpage*>& All();
  [[nodiscard]] static TWFpage* Find(std::string_view name);

  // What a page does of its own.
  /// Declares the controls by calls, into `target`. Starts with ClearControls.
  virtual void DeclareControls(TWFpage& /*target*/, bool /*embedded*/) {}
  virtual void BuildControlTable();
  virtual void Draw(TWFwndApi& window);
  virtual void OnEnter() {}
  virtual void OnLeave() {}
  virtual void Refresh(bool /*timerTick*/) {}
  /// True when the page answers to the command; see UI_CarryOut.
  virtual bool OnCommand(const TWFcommand& command) { return OnOtherCommand(command); }
  virtual bool OnOtherCommand(const TWFcommand& /*command*/) { return false; }

  // Declaring.
  void ClearControls();
  /// The names of the controls end in their ids: "NAME (40)", "NAME+1 (41)".
  void AddControls(const TWFcontrolRun& run);
  /// Like AddControls, but with plain names: "NAME", "NAME+1".
  void AddControlsCopy(const TWFcontrolRun& run);
  /// Makes the controls those of the page's own constant table, followed by `declarations`.
  void AppendDeclarations(std::span<const TWFdeclaration> declarations);
  /// Puts another page's controls into this one; null when there is no such page.
  TWFpage* EmbedPage(std::string_view name, int presetId);
  [[nodiscard]] bool HasControl(int id) const;
  /// False when a control is missing.
  bool SetControlName(int id, std::string_view name);
  bool SetControlNames(std::initializer_list<std::pair<int, std::string_view>> names);
  /// Takes out the controls whose id is out of range or declared twice, as the panel has one widget for each
  /// id. For each the log gets a line that starts with `skippedControl`.
  void SkipUnusableControls();
  static constexpr const char* skippedControl = "Control skipped";

  // Where it is shown.
  /// The panel, unless the keyboard or a floating frame shows the page.
  [[nodiscard]] TWFwndApi& Window() const;
  /// False while it is only kept up to date for web clients: what it draws itself would lie on another page.
  [[nodiscard]] bool IsShown() const;
  /// A widget of the window that shows the page. A page that is not shown gets only its own widgets. A blank
  /// widget stands in for all others.
  [[nodiscard]] TWFwidget& GetWidget(int id);

  // Changed places and styles, from "Layout/NAME.pld" of the skin.
  void LoadLayout();
  bool SaveLayout() const;
  void ApplyLayout(std::vector<TWFcontrol>& table);
  void SetLayoutOverride(int id, int x, int y, int width, int height, std::uint32_t style);
  void RemoveLayoutOverride(int id);
  [[nodiscard]] bool HasLayoutOverride(int id) const;

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] std::vector<TWFcontrol>& Controls() { return controls_; }
  [[nodiscard]] double Right() const { return right_; }  ///< of its controls, in grid units
  [[nodiscard]] double Bottom() const { return bottom_; }

  int presetId = 0;                              ///< of the control that is shown selected
  double floatingWidth = 0, floatingHeight = 0;  ///< in cells, in a frame of its own; 0: that of its controls
  plat::Shared<TWFwnd*> owner = nullptr;         ///< the window that shows it

 private:
  struct Override {
    int id = 0;  ///< 0: no control was found yet by `name`, which may end in the id
    std::string name;
    int x = 0, y = 0, width = 0, height = 0;  ///< grid values
    std::uint32_t style = 0;
  };

  [[nodiscard]] TWFwnd& OwnerOrPanel() const;
  void ExpandDeclarations(std::span<const TWFdeclaration> declarations, double offsetX, double offsetY);
  [[nodiscard]] std::string LayoutPath() const;
  /// "NAME (40)"
  [[nodiscard]] static std::string WithId(std::string_view name, int id);
  /// What a layout file calls a widget of the panel: its name, with its id where others of the page share it.
  [[nodiscard]] static std::string NameInLayout(int id);

  std::string name_;
  std::span<const TWFdeclaration> declarations_;
  std::vector<TWFcontrol> controls_;
  double right_ = 0, bottom_ = 0;
  /// The embedded page that is just declaring its controls into this one.
  TWFpage* declaringPage_ = nullptr;
  std::vector<Override> overrides_;
};

/// The name that a layout file gives to the bits `mask` of a style: its font, its alignment or one flag.
/// Empty for others.
[[nodiscard]] std::string UI_StyleName(std::uint32_t style, std::uint32_t mask);
