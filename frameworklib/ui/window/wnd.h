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

/// How a window makes new widgets.
struct TWFwidgetOptions {
  int presetId = 0;   ///< the id of the widget that is shown selected
  bool shown = true;  ///< false for widgets that stay hidden until Show
};

/// A window of the drawn interface: the main panel, or a window that opens over it. The window shows widgets,
/// turns presses into their actions, and hands commands to its pages. The operations that TWFwndApi does not
/// have are for the GUI thread, unless they say otherwise.
///
/// Held buttons move axes. So whoever has accepted a press gets its release, whatever happens: another window
/// opens over this one, the page is left, the window closes, the focus, the pointer or the remote viewer is
/// lost, or the GUI thread has to wait for another command. All that a press begins has the mandate that was
/// taken at that press.
class TWFwnd : public QWidget, public virtual TWFwndApi {
 public:
  explicit TWFwnd(QWidget* parent);
  ~TWFwnd() override;

  // The window calls these for what each kind of window does of its own. Places are in pixels.
  /// Called when the pointer is pressed. `kind` is 0 on a widget, which handles the press afterwards, and 1
  /// beside all widgets.
  virtual void OnButtonDown(int /*kind*/, int /*x*/, int /*y*/) {}
  /// Called when a press of the pointer has ended, after the widget that was pressed has got its release.
  /// `notOnWidget` is true when the press began beside all widgets.
  virtual void OnButtonUp(bool /*notOnWidget*/, int /*x*/, int /*y*/) {}
  /// Called when the pointer moves while it is held, before the widget that is pressed is told of the move.
  /// `notOnWidget` is true when the press began beside all widgets.
  virtual void OnMouseMove(bool /*notOnWidget*/, int /*x*/, int /*y*/) {}
  /// Called in place of OnButtonDown for the second of two quick presses beside all widgets. `kind` is 1.
  virtual void OnDoubleClick(int kind, int x, int y) { OnButtonDown(kind, x, y); }
  /// Called when the pointer was held beside all widgets until the timer 671 was over (see StartTimer), and
  /// has stayed near the place of the press. `kind` is 1.
  virtual void OnLongPress(int /*kind*/, int /*x*/, int /*y*/) {}
  /// Called at each tick of a timer from 672 to 703 that StartTimer has started.
  virtual void OnUserTimer(int /*id*/) {}
  /// For a subclass's own use; the framework never calls it.
  virtual void OnReserved(int, int, int) {}
  /// Answers the commands that no page has answered.
  virtual void OnCommand(const TWFcommand& command) = 0;
  // Called after the pages were refreshed, in this order. RefreshFrame brings up to date what belongs to no
  // page. `timerTick` is true when the refresh timer has caused the refresh.
  virtual void RefreshFrame(bool /*timerTick*/) {}
  virtual void AfterRefresh() {}

  // Commands.
  /// Which pages are offered a command: only those that this window shows, or after them all pages.
  enum class Reach { shownPages, allPages };
  /// Offers the command to the pages within `reach`, those shown here first, until one of them answers. If
  /// none does, OnCommand gets it.
  void DispatchCommand(const TWFcommand& command, Reach reach = Reach::shownPages);

  // Widgets.
  /// Puts the widget into the list of those that this window shows.
  void AddWidget(TWFwidget& widget);
  /// Empties that list. The widgets still exist, but are no longer drawn or touched.
  void ClearWidgets();
  /// Returns the widget of the list with that id. When there is none, returns a blank widget that is never
  /// shown, so callers need not test for it.
  [[nodiscard]] TWFwidget& GetWidget(int id);
  /// Returns the widget of the list with that id, or null.
  [[nodiscard]] TWFwidget* FindWidget(int id);
  /// Returns the widget that a touch at that place would reach; null when there is none, or while the window
  /// takes no input.
  [[nodiscard]] TWFwidget* FindHit(int x, int y) const {
    return AcceptsInput() ? FindWidgetAt(x, y) : nullptr;
  }
  /// Draws all visible widgets of the list.
  void RedrawWidgets();
  /// Makes the widgets of a table of controls. Also draws the group frames of the table, unless the window
  /// works out of sight.
  void CreateControls(std::span<const TWFcontrol> table, TWFwidgetOptions options = {});
  /// Makes one widget, which is bound to the parameter with its id and lives as long as this window.
  TWFwidget& NewWidget(const TWFcontrol& control, TWFwidgetOptions options = {});
  /// Returns the editor for the layout of this window's widgets, whether it is open or not. Null for all
  /// windows but the panel. Any thread.
  [[nodiscard]] virtual UIeditor* Editor() { return nullptr; }
  /// True while the layout editor is open, so that touches select widgets and do not press them.
  [[nodiscard]] bool IsBeingEdited();

  // Pages.
  /// Returns the page that this window shows, followed by the pages that are embedded in it.
  [[nodiscard]] const std::vector<TWFpage*>& Pages() const { return pages_; }
  /// Adds an embedded page to Pages.
  void PushPage(TWFpage& page);
  /// True when this window shows the page now. To be asked of the window that owns the page. Any thread.
  [[nodiscard]] virtual bool Shows(const TWFpage& /*page*/) { return true; }
  /// Returns the widget with that id for the use of `page`. A page that is not shown gets only widgets that
  /// it has declared itself, because another page may use the same id. A blank widget stands in for all
  /// others.
  [[nodiscard]] virtual TWFwidget& WidgetOf(const TWFpage& /*page*/, int id) { return GetWidget(id); }
  /// True while pages are built or refreshed that the screen does not show. Nothing is presented meanwhile,
  /// and no page is embedded. Any thread.
  [[nodiscard]] virtual bool WorksOutOfSight() const { return false; }

  // Places.
  [[nodiscard]] TWFpoint ComputePosition(double gridX, double gridY) const override;
  [[nodiscard]] TWFsize ComputeSize(double gridWidth, double gridHeight) const override;
  /// Notes where the last control ended, in pixels. The next control begins there if its declared place is
  /// -1.
  void SetLastPlaced(int x, int y);
  /// Sets where the window's grid begins and how large its cells are, in pixels. A cell width or height of 0
  /// stands for that of the panel's cells.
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
  /// Fills both layers with a copy of what the screen shows. The rectangle is blurred by `radius` pixels, and
  /// `image` is drawn at its corner.
  void BlurBackground(const TWFimage& image, int radius, int x, int y, int width, int height);
  /// Sets whether the window is complete. While it is not, Present shows nothing.
  void SetReady(bool ready) { ready_ = ready; }
  [[nodiscard]] bool IsReady() const { return ready_; }

  /// Starts a timer of the window's own, with a period in ms. The timers 672 to 703 call OnUserTimer `count`
  /// times. Timer 671 ticks once, and then calls OnLongPress or activates the widget that is held; a period
  /// of 0 stands for 2 s. Any other `id` starts nothing. Returns `periodMs`.
  int StartTimer(int id, int periodMs, int count);
  void StopTimer(int id);

  // Presses.
  /// Returns the place of the last press, in pixels.
  [[nodiscard]] TWFpoint LastPress() const { return press_; }
  /// True while a press is held in this window.
  [[nodiscard]] bool IsButtonDown() const { return held_.has_value(); }
  /// Ends the press that is held, if there is one, and gives its holder the release. Every press ends here.
  /// The list of callers in wnd_press.cpp shows when.
  void ReleasePress();
  /// Calls ReleasePress of every window.
  static void ReleaseAllPresses();
  /// Calls ReleasePress of every window, except for the press whose own command the GUI thread is carrying
  /// out.
  static void ReleaseForeignPresses();
  /// True when an event that comes during a wait concerns the button whose command the GUI thread is carrying
  /// out. Such an event presses the button once more, or releases it if it is a held one. Only whoever has
  /// pressed a held button can release it or press it anew. `x` and `y` are in pixels of the panel.
  [[nodiscard]] static bool ConcernsRunningCommand(TWFpointer event, int x, int y, TWFviewer viewer);
  /// Returns the id of the panel's control at that place, even while the panel takes no touches. Returns 0
  /// when there is no control, or another window is over the panel.
  [[nodiscard]] static int ControlAt(int x, int y);
  /// True when the command that the GUI thread is carrying out answers the press of a held button.
  [[nodiscard]] static bool IsRunningCommandHeld();
  /// True while whoever has pressed the running command's held button still holds it. False when that press
  /// has ended, when the panel has lost the input focus, or when his remote view no longer asks for pictures.
  [[nodiscard]] static bool IsHolderThere();
  /// Runs `rebuild` without ending the press that is held. Only for the layout editor, which builds the page
  /// anew under the finger. Its presses give no commands, so none of them can hold an axis.
  void KeepPressDuring(const std::function<void()>& rebuild);
  // Called by a widget that is pressed. StartRepeat activates it again and again while it is held, first
  // after 400 ms and then every 100 ms. StartLongPress activates it once, after 3 s.
  void StartRepeat();
  void StartLongPress();

  /// Shows the window over all others until EndModal, and returns the result that EndModal was given. Returns
  /// `unanswered` when the program ends meanwhile.
  int RunModal();
  void EndModal(int result) override;

 protected:
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent* event) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void keyPressEvent(QKeyEvent* event) override;

  /// Called every 500 ms.
  virtual void OnRefreshTimer();
  /// True while touches reach the widgets.
  [[nodiscard]] virtual bool AcceptsInput() const { return true; }
  /// Returns the widget for a control of a table. Here that is a new widget, which lives as long as this
  /// window.
  virtual TWFwidget& MakeWidget(const TWFcontrol& control);

  /// Gives both layers that size, in pixels, and empties them. Does nothing when the presented picture has
  /// that size already.
  void ResizeLayers(int width, int height);
  /// Notes that the widget is pressed by a remote button, which is a press that another thread has posted
  /// (TWFpanelPost::Kind::button). The window holds it like a press of the pointer.
  void HoldRemotely(TWFwidget& widget);
  /// True while the widget is held by a remote button.
  [[nodiscard]] bool IsHeldRemotely(const TWFwidget& widget) const {
    return held_ && held_->remoteButton && held_->widget == &widget;
  }
  /// Offers the command to `pages`, then to all pages if `reach` says so, and last to OnCommand.
  void OfferCommand(const std::vector<TWFpage*>& pages, const TWFcommand& command, Reach reach);
  /// Calls `answer`, which is to answer the command. If that takes long, presses that are made meanwhile are
  /// dropped. Only a release keeps them, as long as no window opens and no stop comes meanwhile.
  static void CarryOut(const TWFcommand& command, const std::function<void()>& answer);
  /// True when the calling thread is answering the press or release of the momentary control with that id.
  [[nodiscard]] static bool IsMomentaryCommand(int id);
  void SetPages(std::vector<TWFpage*> pages);
  /// Refreshes the pages of this window, and then its frame.
  void RefreshShownPages(bool timerTick);
  /// True while the window exists.
  [[nodiscard]] static bool IsOpen(const TWFwnd* window);
  /// Returns all windows, in the order of their opening.
  [[nodiscard]] static std::vector<TWFwnd*> OpenWindows();

 private:
  friend void UI_PostToTopWindow(TWFpointer event, int x, int y, int viewer);
  friend TWFimage UI_CopyTopWindow(int viewer);

  /// The press that a window holds, and who has made it.
  struct Press {
    TWFwidget* widget = nullptr;  ///< null beside all widgets, and for a widget that was released already
    bool onWidget = false;        ///< true when the press began on a widget
    bool remoteButton = false;    ///< true for a press of HoldRemotely
    TWFviewer viewer = {};  ///< the remote view whose pointer has pressed; none: the panel's own pointer
    bool maySwipe = false;  ///< true until a swipe has opened the log. Never for a press that drags
    TWFmandate mandate = TWFmandate::Current();
    bool lostFocus = false;  ///< true when the panel has lost the focus, and the release is posted
  };

  /// True when the press was made by the pointer of `viewer`.
  [[nodiscard]] static bool IsFrom(const Press& press, TWFviewer viewer);
  /// True when the press came from a remote view that no longer asks for pictures.
  [[nodiscard]] static bool IsGone(const Press& press);
  /// Returns the press that the running command answers. Null when the command answers no press of a held
  /// button, or the press has ended.
  [[nodiscard]] static const Press* RunningPress();
  /// Hands a press of the pointer to the widget at that place, or to the window itself. The press has the
  /// mandate of the calling thread.
  void AcceptPress(int x, int y, TWFviewer viewer);
  /// Tells the holder of the press that the pointer has moved.
  void MovePress(int x, int y);
  /// Returns the widget at that place: `widget`, or another one that lies on it. Null when neither is there.
  [[nodiscard]] TWFwidget* HitTest(TWFwidget& widget, int x, int y) const;
  /// Returns the visible widget at that place, or null.
  [[nodiscard]] TWFwidget* FindWidgetAt(int x, int y) const;
  void OnTimer(int id);
  /// Called when a press has been held for the time of a long press.
  void OnHeld();
  void StartRefreshTimer();

  /// Returns a copy of what the screen shows when the window `without` is left out.
  [[nodiscard]] static QImage Screen(const TWFwnd* without);
  /// Adds a new widget to the list, and gives it the state that `options` ask for.
  void Enlist(TWFwidget& widget, TWFwidgetOptions options);
  void DrawGroupFrame(const TWFcontrol& control);
  /// Repaints at once what was presented last.
  void ShowChanges();

  // Pictures. The drawing lock guards both layers and the saved backgrounds. `shownLock_` guards the three
  // members below it.
  std::recursive_mutex drawingLock_;
  std::unique_ptr<TWFdc> background_, composition_;
  std::vector<QImage> savedBackgrounds_;  ///< by PushBackground
  std::atomic<bool> ready_ = false;       ///< see SetReady
  mutable std::mutex shownLock_;
  QImage shown_;                ///< the presented picture
  QRegion changed_;             ///< the part of `shown_` that is still to be painted
  bool repaintPosted_ = false;  ///< true while a repaint waits that another thread has posted

  // Pages and controls. Both lists change under the drawing lock, because commands on other threads look into
  // them.
  std::vector<TWFpage*> pages_;
  std::vector<TWFwidget*> widgets_;
  std::vector<std::unique_ptr<TWFwidget>> ownWidgets_;  ///< the widgets that live as long as this window
  // In pixels: where the last control ended, where the grid begins, and the size of its cells (0: the
  // panel's).
  TWFpoint lastPlaced_, origin_;
  TWFsize cell_;

  // Presses.
  std::optional<Press> held_;  ///< the press that is held now
  TWFpoint press_, pointer_;   ///< the places of the last press, and of the pointer since then
  /// When the last press beside all widgets was made, in ms. 0 when there was none, or it made a double
  /// click.
  std::int64_t lastBackgroundPress_ = 0;
  QMetaObject::Connection pointerGone_;  ///< releases the press when its pointing device is removed

  TWFtimers timers_;
  std::map<int, std::int16_t> userTimerCounts_;  ///< by timer: how many ticks are still to come
  QEventLoop* modalLoop_ = nullptr;              ///< the loop of RunModal while that runs
  std::optional<int> modalResult_;               ///< the result that EndModal was given
};
