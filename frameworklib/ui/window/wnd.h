#pragma once

#include <QImage>
#include <QRegion>
#include <QWidget>
#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

#include "frameworklib/core/mandate.h"
#include "frameworklib/ui/controls/control.h"
#include "frameworklib/ui/window/command.h"
#include "frameworklib/ui/window/remote_view.h"
#include "frameworklib/ui/window/timers.h"
#include "frameworklib/ui/window/wnd_api.h"

class QEventLoop;
class TWFpage;
class TWFwidget;
class UIeditor;

/// How new widgets start.
struct TWFwidgetOptions {
  int presetId = 0;  ///< the id of the widget that is shown selected
  bool shown = true;
};

/// A window of the drawn interface: the main panel and everything that opens over it. It shows widgets, turns
/// presses into their actions, and hands commands to its pages. What it has beyond TWFwndApi belongs to the
/// GUI thread.
///
/// Held buttons move axes. Whoever accepted a press gets its release, whatever happens: a window that opens
/// over it, a page that is left, a window that closes, a lost focus, pointer or remote viewer, another
/// command that the GUI thread has to wait for. Whatever a press begins has the mandate of that moment.
class TWFwnd : public QWidget, public virtual TWFwndApi {
 public:
  explicit TWFwnd(QWidget* parent);
  ~TWFwnd() override;

  // What a kind of window does of its own.
  /// A press: kind 0 on a widget, before the widget handles it; kind 1 beside all widgets.
  virtual void OnButtonDown(int /*kind*/, int /*x*/, int /*y*/) {}
  virtual void OnButtonUp(bool /*notOnWidget*/, int /*x*/, int /*y*/) {}
  virtual void OnMouseMove(bool /*notOnWidget*/, int /*x*/, int /*y*/) {}
  virtual void OnDoubleClick(int kind, int x, int y) { OnButtonDown(kind, x, y); }
  virtual void OnLongPress(int /*kind*/, int /*x*/, int /*y*/) {}
  virtual void OnUserTimer(int /*id*/) {}
  /// For a subclass's own use; the framework never calls it.
  virtual void OnReserved(int, int, int) {}
  /// Is offered the commands that no page has answered.
  virtual void OnCommand(const TWFcommand& command) = 0;
  virtual void RefreshFrame(bool /*timerTick*/) {}
  virtual void AfterRefresh() {}

  // Commands.
  enum class Reach { shownPages, allPages };
  /// Offers the command to the pages, those shown here first, then to OnCommand.
  void DispatchCommand(const TWFcommand& command, Reach reach = Reach::shownPages);

  // Widgets.
  void AddWidget(TWFwidget& widget);
  void ClearWidgets();
  /// The listed widget of that id; a blank one that is never shown when there is none.
  [[nodiscard]] TWFwidget& GetWidget(int id);
  [[nodiscard]] TWFwidget* FindWidget(int id);
  /// The widget that a touch there would reach; null for none.
  [[nodiscard]] TWFwidget* FindHit(int x, int y) const {
    return AcceptsInput() ? FindWidgetAt(x, y) : nullptr;
  }
  void RedrawWidgets();
  /// Makes the widgets of a control table, and draws its group frames unless the window works out of sight.
  void CreateControls(std::span<const TWFcontrol> table, TWFwidgetOptions options = {});
  /// A new widget that lives with this window, bound to the parameter of its id.
  TWFwidget& NewWidget(const TWFcontrol& control, TWFwidgetOptions options = {});
  /// The layout editor of its widgets, open or not; only the panel has one. Any thread.
  [[nodiscard]] virtual UIeditor* Editor() { return nullptr; }
  [[nodiscard]] bool IsBeingEdited();

  // Pages.
  /// The page shown, then those embedded in it.
  [[nodiscard]] const std::vector<TWFpage*>& Pages() const { return pages_; }
  void PushPage(TWFpage& page);
  /// Whether this window, which owns the page, shows it now. Any thread.
  [[nodiscard]] virtual bool Shows(const TWFpage& /*page*/) { return true; }
  [[nodiscard]] virtual TWFwidget& WidgetOf(const TWFpage& /*page*/, int id) { return GetWidget(id); }
  /// True while pages are built or refreshed out of sight: nothing is shown or embedded then. Any thread.
  [[nodiscard]] virtual bool WorksOutOfSight() const { return false; }

  // Places.
  [[nodiscard]] TWFpoint ComputePosition(double gridX, double gridY) const override;
  [[nodiscard]] TWFsize ComputeSize(double gridWidth, double gridHeight) const override;
  void SetLastPlaced(int x, int y);
  /// Offset in pixels of every control, and this window's own cells (0: those of the panel).
  void SetGrid(int originX, int originY, int cellWidth, int cellHeight);

  // Drawing.
  [[nodiscard]] std::unique_lock<std::recursive_mutex> LockDrawing() final;
  [[nodiscard]] TWFdc& Background() final { return *background_; }
  [[nodiscard]] TWFdc& Composition() final { return *composition_; }
  void Present(int x, int y, int width, int height) final;
  void RedrawRegion(std::span<const TWFrect> region) final;
  void RestoreBackground(int x, int y, int width, int height) final;
  void SetBackground(const TWFimage& image) final;
  bool PushBackground() final;
  void PopBackground() final;
  /// Fills both layers with a blurred copy of what the screen shows, `image` laid over it at x, y.
  void BlurBackground(const TWFimage& image, int radius, int x, int y, int width, int height);
  void SetReady(bool ready) { ready_ = ready; }
  [[nodiscard]] bool IsReady() const { return ready_; }

  // Timers 672 to 703 call OnUserTimer `count` times; 671 is the long press.
  int StartTimer(int id, int periodMs, int count);
  void StopTimer(int id);

  // Presses.
  [[nodiscard]] TWFpoint LastPress() const { return press_; }
  [[nodiscard]] bool IsButtonDown() const { return held_.has_value(); }
  /// Ends the press that is held, if there is one, and gives its holder the release. No press ends anywhere
  /// else: see the list of callers in wnd_press.cpp.
  void ReleasePress();
  /// ReleasePress of every window.
  static void ReleaseAllPresses();
  /// ReleasePress of every window, but for the press whose own command the thread is carrying out.
  static void ReleaseForeignPresses();
  /// True when an event that comes during a wait presses the button of the command that the thread is
  /// carrying out once more, or releases the button that holds it. Only whoever has pressed a held button can
  /// release it or press it anew. In pixels of the panel.
  [[nodiscard]] static bool ConcernsRunningCommand(TWFpointer event, int x, int y, TWFviewer viewer);
  /// The id of the panel's control that lies there, also while the panel takes no touches; 0 for none, or
  /// while a window is over the panel.
  [[nodiscard]] static int ControlAt(int x, int y);
  /// Whether the command that the thread is carrying out answers the press of a button that is held.
  [[nodiscard]] static bool IsRunningCommandHeld();
  /// False when whoever holds the running command's button is gone: the panel has lost the input focus, or
  /// his remote view no longer asks for pictures.
  [[nodiscard]] static bool IsHolderThere();
  /// Runs `rebuild` without ending the press. For the layout editor, whose presses command nothing, and which
  /// builds the page anew under the finger.
  void KeepPressDuring(const std::function<void()>& rebuild);
  /// Timers of a held widget: StartRepeat activates it after 400 ms and then every 100 ms, StartLongPress
  /// once after 3 s.
  void StartRepeat();
  void StartLongPress();

  /// Runs the window over all others until EndModal, and returns its result; `unanswered` when the program
  /// ends meanwhile.
  int RunModal();
  void EndModal(int result) override;

 protected:
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

  /// Every 500 ms.
  virtual void OnRefreshTimer();
  /// False while no widget may be hit.
  [[nodiscard]] virtual bool AcceptsInput() const { return true; }
  /// The widget for a control of a table: a new one that lives with this window.
  virtual TWFwidget& MakeWidget(const TWFcontrol& control);

  void ResizeLayers(int width, int height);
  /// Notes a press that comes from a remote button, and is held like one of the pointer.
  void HoldRemotely(TWFwidget& widget);
  [[nodiscard]] bool IsHeldRemotely(const TWFwidget& widget) const {
    return held_ && held_->remoteButton && held_->widget == &widget;
  }
  void OfferCommand(const std::vector<TWFpage*>& pages, const TWFcommand& command, Reach reach);
  /// Calls `answer` as the handler of that command. Presses that are made meanwhile do not count.
  static void CarryOut(const TWFcommand& command, const std::function<void()>& answer);
  /// Whether the caller is answering the press or release of the momentary control of that id.
  [[nodiscard]] static bool IsMomentaryCommand(int id);
  void SetPages(std::vector<TWFpage*> pages);
  /// The pages of this window, then its frame.
  void RefreshShownPages(bool timerTick);
  /// True while the window exists.
  [[nodiscard]] static bool IsOpen(const TWFwnd* window);
  /// All windows, in the order of their opening.
  [[nodiscard]] static std::vector<TWFwnd*> OpenWindows();

 private:
  friend void UI_PostToTopWindow(TWFpointer event, int x, int y, int viewer);
  friend TWFimage UI_CopyTopWindow(int viewer);

  /// Who accepted the press that is held now.
  struct Press {
    TWFwidget* widget = nullptr;  ///< null: the window itself, or a widget that was released already
    bool onWidget = false;
    bool remoteButton = false;
    TWFviewer viewer = {};
    bool maySwipe = false;
    TWFmandate mandate = TWFmandate::Current();
    bool lostFocus = false;  ///< its release is posted
  };

  [[nodiscard]] static bool IsFrom(const Press& press, TWFviewer viewer);
  [[nodiscard]] static bool IsGone(const Press& press);
  /// The press that the running command answers; null when it answers none, or the press has ended.
  [[nodiscard]] static const Press* RunningPress();
  void AcceptPress(int x, int y, TWFviewer viewer);
  void MovePress(int x, int y);
  [[nodiscard]] TWFwidget* HitTest(TWFwidget& widget, int x, int y) const;
  [[nodiscard]] TWFwidget* FindWidgetAt(int x, int y) const;
  void OnTimer(int id);
  void OnHeld();
  void StartRefreshTimer();

  /// What the screen shows, without the given window.
  [[nodiscard]] static QImage Screen(const TWFwnd* without);
  void Enlist(TWFwidget& widget, TWFwidgetOptions options);
  void DrawGroupFrame(const TWFcontrol& control);
  /// Repaints at once what was presented last.
  void ShowChanges();

  // Pictures.
  std::recursive_mutex drawingLock_;
  std::unique_ptr<TWFdc> background_, composition_;
  std::vector<QImage> savedBackgrounds_;
  std::atomic<bool> ready_ = false;
  mutable std::mutex shownLock_;
  QImage shown_;                ///< the presented picture
  QRegion changed_;             ///< the part of `shown_` that is still to be painted
  bool repaintPosted_ = false;  ///< by another thread

  // Pages and controls. Both lists change under the drawing lock: commands on other threads look into them.
  std::vector<TWFpage*> pages_;
  std::vector<TWFwidget*> widgets_;
  std::vector<std::unique_ptr<TWFwidget>> ownWidgets_;
  TWFpoint lastPlaced_, origin_;
  TWFsize cell_;

  // Presses.
  std::optional<Press> held_;
  TWFpoint press_, pointer_;
  std::int64_t lastBackgroundPress_ = 0;  ///< ms; 0: none, or it made a double click
  QMetaObject::Connection pointerGone_;

  TWFtimers timers_;
  std::map<int, std::int16_t> userTimerCounts_;
  QEventLoop* modalLoop_ = nullptr;
  std::optional<int> modalResult_;
};
