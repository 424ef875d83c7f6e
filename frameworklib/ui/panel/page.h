#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/controls/style.h"
#include "platform/shared.h"

class TWFpage;
class TWFwidget;
class TWFwnd;

/// A control as a page declares it. Places and sizes are in grid units (see TWFwnd::ComputePosition).
struct TWFcontrol {
  int id = 0;
  std::uint32_t style = 0;
  double x = 0, y = 0, width = 0, height = 0;
  std::string icon;
  std::string name;  ///< found by it in layout files
  std::string caption;
  TWFpage* ownerPage = nullptr;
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
/// the GUI thread, but OnCommand with `onCommandThread`.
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
  virtual void Draw(TWFwnd& window);
  virtual void OnEnter() {}
  virtual void OnLeave() {}
  virtual void Refresh(bool /*timerTick*/) {}
  /// True when the page answers to the command. Long work is handed to TWFpanel::ExecuteAsync, which offers
  /// the same command again with `onCommandThread`.
  virtual bool OnCommand(int id, bool onCommandThread, int param) {
    return OnOtherCommand(id, onCommandThread, param);
  }
  virtual bool OnOtherCommand(int /*id*/, bool /*onCommandThread*/, int /*param*/) { return false; }

  // Declaring.
  void ClearControls();
  /// Adds `count` controls, `stepX` and `stepY` apart. Several captions: one for each; a missing one repeats
  /// the first.
  void AddControls(TWFpage& target, int count, double stepX, double stepY, double x, double y, double width,
                   double height, std::string_view icon, std::uint32_t style, int firstId,
                   std::string_view name, const std::vector<std::string>& captions);
  /// The same with names that do not end in the control's id.
  void AddControlsCopy(TWFpage& target, int count, double stepX, double stepY, double x, double y,
                       double width, double height, std::string_view icon, std::uint32_t style, int firstId,
                       std::string_view name, const std::vector<std::string>& captions);
  /// Puts another page's controls into this one; null when there is no such page.
  TWFpage* EmbedPage(std::string_view name, int presetId);
  [[nodiscard]] bool HasControl(int id) const;

  /// A widget of the window that shows the page.
  [[nodiscard]] TWFwidget& GetWidget(int id);

  // Changed places and styles, from "Layout/NAME.pld" of the skin.
  void LoadLayout();
  bool SaveLayout() const;
  void ApplyLayout(std::vector<TWFcontrol>& table);
  void SetLayoutOverride(int id, int x, int y, int width, int height, std::uint32_t style);
  void RemoveLayoutOverride(int id);

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] std::vector<TWFcontrol>& Controls() { return controls_; }
  [[nodiscard]] double Right() const { return right_; }  ///< of its controls, in grid units
  [[nodiscard]] double Bottom() const { return bottom_; }

  int presetId = 0;                       ///< of the control that is shown selected
  plat::Shared<TWFwnd*> owner = nullptr;  ///< the window that shows it

 private:
  struct Override {
    int id = 0;  ///< 0: not yet looked for by its name
    std::string name;
    int x = 0, y = 0, width = 0, height = 0;  ///< grid values
    std::uint32_t style = 0;
  };

  void Expand(std::span<const TWFdeclaration> declarations, double offsetX, double offsetY);
  [[nodiscard]] std::string LayoutPath() const;

  std::string name_;
  std::span<const TWFdeclaration> declarations_;
  std::vector<TWFcontrol> controls_;
  double right_ = 0, bottom_ = 0;
  /// While an embedded page declares its controls into this one.
  TWFpage* declaringPage_ = nullptr;
  std::vector<Override> overrides_;
};
