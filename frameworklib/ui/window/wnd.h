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
/// Some buttons move an axis while they are held (UI_MOMENTARY). So whoever has accepted a press gets its
/// release, whatever happens: another window opens over this one, the page is left, the window closes, the
/// focus, the pointer or the remote viewer is lost, or the GUI thread has to wait for another command. All
/// that a press begins has the mandate that was taken at that press.
class TWFwnd : public QWidget, public virtual TWFwndApi {
 public:
  explicit TWFwnd(QWidget* parent);
  ~TWFwnd() override;

  // The window calls these for what each kind of window does of its own. Places are in pixels.
  /// Called when the pointer is pressed. `kind` is 0 for a press on a widget, which is told of the press
  /// after this call, and 1 for a press beside all widgets.
  virtual void OnButtonDown(int /*kind*/, int /*x*/, int /*y*/) {}
  /// Called when a press of the pointer has ended, after the widget that was pressed has got its release.
  /// `notOnWidget` is true when the press began beside all widgets.
  virtual void OnButtonUp(bool /*notOnWidget*/, int /*x*/, int /*y*/) {}
  /// Called when the pointer moves while it is held, before the widget that is pressed is told of the move.
  /// `notOnWidget` is true when the press began beside all widgets.
  virtual void OnMouseMove(bool /*notOnWidget*/, int /*x*/, int /*y*/) {}
  /// Called in place of OnButtonDown for the second of two quick presses beside all widgets. `kind` is 1.
  virtual void OnDoubleClick(int kind, int x, int y) { OnButtonDown(kind, x, y); }
  /// Called when the pointer was held beside all widgets until the timer 671 was over, and has stayed near
  /// the place of the press. `kind` is 1. Whoever wants this call has to start that timer at the press, by
  /// StartTimer. Nothing in the program does so.
  virtual void OnLongPress(int /*kind*/, int /*x*/, int /*y*/) {}
  /// Called at each tick of a timer from 672 to 703 that StartTimer has started.
  virtual void OnUserTimer(int /*id*/) {}
  /// Is free for a subclass's own use. Nothing in the program calls or overrides this function.
  virtual void OnReserved(int, int, int) {}
  /// Answers the commands that no page has answered.
  virtual void OnCommand(const TWFcommand& command) = 0;
  // These two are called after the pages of the window were refreshed: first RefreshFrame, which brings up to
  // date what belongs to no page, and then AfterRefresh, which nothing in the program overrides. `timerTick`
  // is true when the refresh timer has caused the refresh.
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
  /// Empties the list of the widgets that this window shows. The widgets still exist, but are no longer drawn
  /// or touched.
  void ClearWidgets();
  /// Returns the widget with that id, if this window shows it. Otherwise returns a blank widget, which is
  /// never shown and ignores all changes, so callers need not test for null.
  [[nodiscard]] TWFwidget& GetWidget(int id);
  /// Returns the widget with that id, or null when this window does not show it.
  [[nodiscard]] TWFwidget* FindWidget(int id);
  /// Returns the widget that a touch at that place would reach; null when there is none, or while the window
  /// takes no input.
  [[nodiscard]] TWFwidget* FindHit(int x, int y) const {
    return AcceptsInput() ? FindWidgetAt(x, y) : nullptr;
  }
  /// Draws all visible widgets of this window.
  void RedrawWidgets();
  /// Makes the widgets of a table of controls. Also draws the group frames of the table, unless the page is
  /// only built for web clients and is not to be seen on the screen (see WorksOutOfSight).
  void CreateControls(std::span<const TWFcontrol> table, TWFwidgetOptions options = {});
  /// Makes one widget, which lives as long as this window. The widget is bound to the parameter that has the
  /// same id as the control, if there is one.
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
  /// it has declared itself, because another page may use the same id. For any other id the page gets a blank
  /// widget, which ignores all changes.
  [[nodiscard]] virtual TWFwidget& WidgetOf(const TWFpage& /*page*/, int id) { return GetWidget(id); }
  /// True while pages are built or refreshed that the screen does not show. Nothing is presented meanwhile,
  /// and no page embeds another one, because every page is then built by itself. Any thread.
  [[nodiscard]] virtual bool WorksOutOfSight() const { return false; }

  // Places.
  /// Turns the place of a control from grid units into pixels. TWFwndApi tells what the numbers stand for.
  [[nodiscard]] TWFpoint ComputePosition(double gridX, double gridY) const override;
  /// Turns the width and height of a control from grid units into pixels.
  [[nodiscard]] TWFsize ComputeSize(double gridWidth, double gridHeight) const override;
  /// Notes the place, in pixels, at which the next control begins if its declared place is -1. That is the
  /// lower right corner of the last control, or the upper left corner of the area in a group frame.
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
  /// Fills the background and the composition layer with a copy of what the screen shows behind this window.
  /// In the given rectangle the copy is blurred by `radius` pixels. `image` is drawn at the rectangle's upper
  /// left corner; null for none. A width or height of 0 stands for that of the whole window.
  void BlurBackground(const TWFimage& image, int radius, int x, int y, int width, int height);
  /// Sets whether the window is complete. While it is not, Present shows nothing.
  void SetReady(bool ready) { ready_ = ready; }
  [[nodiscard]] bool IsReady() const { return ready_; }

  /// Starts the timer `id` of this window, with a period in ms. A timer from 672 to 703 calls OnUserTimer at
  /// each tick, and ends after `count` ticks. A `count` of 0 stands for 65,536. Timer 671 ticks only once,
  /// for a long press: it activates the widget that is held, or calls OnLongPress when no widget is held. For
  /// this timer a period of 0 stands for 2 s. Any other `id` starts nothing. Returns `periodMs`.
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
  /// True when the GUI thread is carrying out the press of a button that acts while it is held
  /// (UI_MOMENTARY).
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

  /// Called every 500 ms. Refreshes the pages of this window, and then its frame.
  virtual void OnRefreshTimer();
  /// True while touches reach the widgets.
  [[nodiscard]] virtual bool AcceptsInput() const { return true; }
  /// Returns the widget for a control of a table. Here that is a new widget, which lives as long as this
  /// window.
  virtual TWFwidget& MakeWidget(const TWFcontrol& control);

  /// Gives the window and its pictures that size, in pixels, and empties the pictures. Does nothing when the
  /// picture on the screen has that size already.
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
  /// Calls `answer`, which is to answer the command. When that takes 100 ms or more, the presses that the
  /// operator makes meanwhile are dropped. If the command is a release, they are kept, unless a window has
  /// opened or a stop has come meanwhile.
  static void CarryOut(const TWFcommand& command, const std::function<void()>& answer);
  /// True when the calling thread is answering the press or release of the momentary control with that id.
  [[nodiscard]] static bool IsMomentaryCommand(int id);
  void SetPages(std::vector<TWFpage*> pages);
  /// Refreshes the pages of this window, and then its frame. `timerTick` is true when the refresh timer has
  /// caused the refresh.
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
    TWFwidget* widget = nullptr;  ///< null beside all widgets, or when the widget has got its release
    bool onWidget = false;        ///< true when the press began on a widget
    bool remoteButton = false;    ///< true for a press of HoldRemotely
    TWFviewer viewer = {};  ///< the remote view whose pointer has pressed; none: the panel's own pointer
    /// True while this press can still become a swipe, which opens the log. False for a press on a scroll
    /// bar, and on a widget in the layout editor, because such a press drags the thumb or the widget.
    bool maySwipe = false;
    TWFmandate mandate = TWFmandate::Current();
    bool lostFocus = false;  ///< true when the panel has lost the input focus since the press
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
  /// Tells the window and the widget that is pressed that the pointer has moved. A long way to the left is a
  /// swipe, and lays the log over the panel.
  void MovePress(int x, int y);
  /// Returns the widget at that place: `widget`, or another one that lies on it. Null when neither is there.
  [[nodiscard]] TWFwidget* HitTest(TWFwidget& widget, int x, int y) const;
  /// Returns the visible widget at that place, or null.
  [[nodiscard]] TWFwidget* FindWidgetAt(int x, int y) const;
  void OnTimer(int id);
  /// Called when a press has been held for the time of a long press. Activates the widget that is held,
  /// because a widget that needs a long press (UI_HOLD_TO_SET, UI_HOLD_TO_CLEAR) does nothing at the press
  /// itself. When no widget is held and the pointer has stayed near the place of the press, calls
  /// OnLongPress.
  void OnHeld();
  void StartRefreshTimer();

  /// Returns a copy of what the screen shows when the window `without` is left out.
  [[nodiscard]] static QImage Screen(const TWFwnd* without);
  /// Adds a new widget to the widgets that this window shows, and shows, hides or selects the widget as
  /// `options` ask.
  void Enlist(TWFwidget& widget, TWFwidgetOptions options);
  void DrawGroupFrame(const TWFcontrol& control);
  /// Paints at once those parts of the presented picture that have changed since they were last painted.
  void ShowChanges();

  // Pictures. The drawing lock guards both layers and the saved backgrounds. `shownLock_` guards the three
  // members below it.
  std::recursive_mutex drawingLock_;
  std::unique_ptr<TWFdc> background_, composition_;
  std::vector<QImage> savedBackgrounds_;  ///< the backgrounds that PushBackground has saved
  std::atomic<bool> ready_ = false;       ///< false while the window is being built, see SetReady
  mutable std::mutex shownLock_;
  QImage shown_;                ///< the presented picture
  QRegion changed_;             ///< the part of `shown_` that is still to be painted
  bool repaintPosted_ = false;  ///< true while a repaint waits that another thread has posted

  // Pages and controls. The lists of pages and widgets change under the drawing lock, because commands on
  // other threads look into them.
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
  /// When the last press beside all widgets was made, in ms. 0 before the first such press, and after a
  /// double click.
  std::int64_t lastBackgroundPress_ = 0;
  QMetaObject::Connection pointerGone_;  ///< releases the press when its pointing device is removed

  TWFtimers timers_;
  /// How many more ticks each timer for OnUserTimer will have. The key is the timer's number.
  std::map<int, std::int16_t> userTimerCounts_;
  QEventLoop* modalLoop_ = nullptr;  ///< the loop of RunModal while that runs
  std::optional<int> modalResult_;   ///< the result that EndModal was given
};
