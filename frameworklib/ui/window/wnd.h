#pragma once

#include <QImage>
#include <QRegion>
#include <QWidget>
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/ui/drawing/dc.h"
#include "frameworklib/ui/window/timers.h"

class QEventLoop;
class TWFpage;
class TWFwidget;
struct TWFcontrol;

/// A window of the drawn interface: the main panel and everything that opens over it. It shows widgets, turns
/// presses into their actions, and hands command ids to its pages.
///
/// Three pictures: the background layer holds what stands still, the composition layer the background and the
/// widgets, and the presented picture is what the screen shows. Any thread may draw into the layers under the
/// drawing lock; all else belongs to the GUI thread.
///
/// Held buttons move axes. Whoever accepted a press gets its release, whatever happens: a window that opens
/// over it, a page that is left, a window that closes, a lost focus, pointer or remote viewer.
class TWFwnd : public QWidget {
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
  /// An operator changed a value.
  virtual void OnValuesChanged() {}
  /// The last to be offered a command.
  virtual void OnCommand(int id, int param, bool onCommandThread) = 0;
  virtual void RefreshFrame(bool /*timerTick*/) {}
  virtual void AfterRefresh() {}
  /// Of a keyboard, for the page beside it: whether the typed value is valid, and a value to take over.
  [[nodiscard]] virtual bool IsValueValid() const { return true; }
  virtual void SetParmValue(int /*value*/) {}

  // Commands.
  /// Offers the id to the pages shown here, then to OnCommand. `searchAll`: also to all other pages.
  void DispatchCommand(int id, bool searchAll);

  // Widgets.
  void AddWidget(TWFwidget& widget);
  void ClearWidgets();
  /// The listed widget of that id; a blank one that is never shown when there is none.
  [[nodiscard]] TWFwidget& GetWidget(int id);
  [[nodiscard]] TWFwidget* FindWidget(int id);
  void RedrawWidgets();
  /// Makes the widgets of a control table and draws its group frames. `own`: new widgets that live with this
  /// window; else those of the panel, by id. The widget `presetId` is shown selected. While the panel builds
  /// pages out of sight, its widgets get no place, caption or icon, and no frames are drawn.
  void CreateControls(std::vector<TWFcontrol>& table, int presetId, bool shown, bool own);
  /// A new widget that lives with this window, bound to the parameter of its id.
  TWFwidget& NewWidget(double x, double y, double width, double height, std::string_view caption,
                       std::string_view icon, int id, std::uint32_t style, bool shown);

  // Places in grid units: cells, `pixels` + pixels, or -1 for "where the last control ended".
  static constexpr int pixels = 4096;
  struct Point {
    int x = 0, y = 0;
  };
  [[nodiscard]] Point ComputePosition(double gridX, double gridY) const;
  [[nodiscard]] TWFsize ComputeSize(double gridWidth, double gridHeight) const;
  void SetLastPlaced(int x, int y);
  /// Offset in pixels of every control, and this window's own cells (0: those of the panel).
  void SetGrid(int originX, int originY, int cellWidth, int cellHeight);

  // Drawing. A width or height of 0 is that of the design.
  [[nodiscard]] std::unique_lock<std::recursive_mutex> LockDrawing();
  [[nodiscard]] TWFdc& Background() { return *background_; }
  [[nodiscard]] TWFdc& Composition() { return *composition_; }
  /// Shows the rectangle of the composition layer. Nothing is shown while a page is being built.
  void Present(int x, int y, int width, int height);
  void RestoreBackground(int x, int y, int width, int height);
  void SetBackground(const TWFimage& image);  ///< in the design's size; null: the skin's
  /// Fills both layers with a blurred copy of what the screen shows, `image` laid over it at x, y.
  void BlurBackground(const TWFimage& image, int radius, int x, int y, int width, int height);
  void SetReady(bool ready) { ready_ = ready; }
  [[nodiscard]] bool IsReady() const { return ready_; }

  // Timers 672 to 703 call OnUserTimer `count` times; 671 is the long press.
  int StartTimer(int id, int periodMs, int count);
  void StopTimer(int id);

  // Presses.
  [[nodiscard]] Point LastPress() const { return press_; }
  [[nodiscard]] bool IsButtonDown() const { return held_.has_value(); }
  /// Gives the release that is owed to whoever holds a press; does nothing without one. The one place where a
  /// press ends: see the list of its callers in wnd_press.cpp.
  void ReleasePress();
  /// ReleasePress of every window.
  static void ReleaseAllPresses();
  /// Timers of a held widget: repeats after 400 ms, every 100 ms; or activates it once after 3 s.
  void StartRepeat();
  void StartLongPress();

  // From any thread, for remote views of the topmost window. Each has a number of its own, `viewer`.
  enum class Pointer { down, move, up };
  static void PostToTopWindow(Pointer event, int x, int y, int viewer = 0);
  /// A copy of what the topmost window shows; null without a window. A view whose press is held and that does
  /// not ask for 2 s is gone, and the press is released.
  [[nodiscard]] static TWFimage CopyTopWindow(int viewer = 0);

  /// Runs the window over all others until EndModal, and returns its result; `unanswered` when the program
  /// ends meanwhile.
  int RunModal();
  static constexpr int unanswered = -1;
  void EndModal(int result);

  [[nodiscard]] const std::vector<TWFpage*>& Pages() const { return pages_; }
  void PushPage(TWFpage& page) { pages_.push_back(&page); }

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

  void ResizeLayers(int width, int height);
  /// A press of the widget that comes from a remote button: it is held like one of the pointer.
  void HoldRemotely(TWFwidget& widget);
  [[nodiscard]] bool IsHeldRemotely(const TWFwidget& widget) const {
    return held_ && held_->remoteButton && held_->widget == &widget;
  }
  /// To the pages, with `searchAll` to all others too, then to OnCommand.
  void OfferCommand(const std::vector<TWFpage*>& pages, int id, bool searchAll, bool onCommandThread);
  /// True while the window exists.
  [[nodiscard]] static bool IsOpen(const TWFwnd* window);
  /// All windows, in the order of their opening.
  [[nodiscard]] static std::vector<TWFwnd*> OpenWindows();

  std::vector<TWFpage*> pages_;  ///< the page shown, then those embedded in it

 private:
  /// Who accepted the press that is held now.
  struct Press {
    TWFwidget* widget = nullptr;  ///< null: the window itself, or a widget that was released already
    bool onWidget = false;
    bool remoteButton = false;
    bool viewer = false;  ///< it came through a remote view
    bool swiped = false;
  };

  [[nodiscard]] static bool IsFromPointer(const Press& press);
  void AcceptPress(int x, int y, bool viewer);
  /// Drops the presses that wait in the queue when a long command has held them up.
  static void DropStalePresses();
  void MovePress(int x, int y);
  [[nodiscard]] TWFwidget* FindHit(int x, int y) const;
  [[nodiscard]] TWFwidget* HitTest(TWFwidget& widget, int x, int y) const;
  void OnTimer(int id);
  void OnHeld();
  void StartRefreshTimer();

  /// What the screen shows, without the given window.
  [[nodiscard]] static QImage Screen(const TWFwnd* without);
  void DrawGroupFrame(const TWFcontrol& control);
  /// Repaints at once what was presented last.
  void ShowChanges();

  // Pictures.
  std::recursive_mutex drawingLock_;
  std::unique_ptr<TWFdc> background_, composition_;
  std::atomic<bool> ready_ = false;
  mutable std::mutex shownLock_;
  QImage shown_;                ///< the presented picture
  QRegion changed_;             ///< of it, since the last repaint
  bool repaintPosted_ = false;  ///< by another thread

  // Controls.
  std::vector<TWFwidget*> widgets_;
  std::vector<std::unique_ptr<TWFwidget>> ownWidgets_;
  Point lastPlaced_, origin_;
  TWFsize cell_;

  // Presses.
  std::optional<Press> held_;
  Point press_, pointer_;
  std::int64_t lastBackgroundPress_ = 0;  ///< ms; 0: none, or it made a double click
  QMetaObject::Connection pointerGone_;

  TWFtimers timers_;
  std::map<int, std::int16_t> userTimerCounts_;
  QEventLoop* modalLoop_ = nullptr;
  std::optional<int> modalResult_;
};
