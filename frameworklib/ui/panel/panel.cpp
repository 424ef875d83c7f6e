#include "frameworklib/ui/panel/panel.h"

#include <QApplication>
#include <QCloseEvent>
#include <QKeyEvent>
#include <QScreen>
#include <algorithm>
#include <array>
#include <cstdlib>

#include "frameworklib/core/app.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/ui/drawing/skin.h"
#include "frameworklib/ui/monitors/remote_panel.h"
#include "frameworklib/ui/panel/logwnd.h"
#include "frameworklib/ui/panel/page.h"
#include "platform/clock.h"

TWFpanelApi* ThePanel = nullptr;

namespace {

/// Milliseconds for which the screen stays as it is after a backup has replaced the data files. After that
/// the program shuts down.
constexpr int pauseAfterRestoreMs = 2500;

constexpr int escape = 27;  ///< the character that stands for the key Escape

/// Returns the list of the programs that follow a control; null when there is no such control or no panel.
TWFsubscriberList* SubscribersOf(int widget) {
  return ThePanel && TWFpanel::IsControlId(widget) ? &ThePanel->Widget(widget).subscribers : nullptr;
}

/// Returns the number that follows `option` in the command line, or 0 when something else follows it. Returns
/// nothing when the command line does not have the option.
std::optional<int> NumberAfter(std::string_view option) {
  const std::string& line = TheApp->commandLine.line;
  const std::size_t found = line.find(option);
  if (found == std::string::npos) return std::nullopt;
  return std::atoi(line.c_str() + found + option.size());
}

/// Returns the size of the screen in pixels. Without a screen, its width and height are both -1.
QSize DesktopSize() {
  const QScreen* const screen = QGuiApplication::primaryScreen();
  return screen ? screen->size() : QSize();
}

}  // namespace

plat::Shared<std::uint8_t>& UI_PressedState(int id) {
  // The first word is for all ids out of range.
  static constinit std::array<plat::Shared<std::uint8_t>, TWFpanel::widgetCount> states;
  return states[TWFpanel::IsControlId(id) ? static_cast<std::size_t>(id) : 0];
}

int UI_GetScreenWidth() {
  return ThePanel ? ThePanel->Design().width : DesktopSize().width();
}

int UI_GetScreenHeight() {
  return ThePanel ? ThePanel->Design().height : DesktopSize().height();
}

TWFpanel::TWFpanel() : TWFwnd(nullptr), widgets_(widgetCount) {
  ThePanel = this;
  // All widgets get their window now, because commands on other threads may write to a widget before its page
  // is first shown. Each widget also gets the word by which drivers see that it is held.
  for (int id = 0; id < widgetCount; ++id) Widget(id).Install(*this, UI_PressedState(id));
  // The panel begins with the default skin and the default grid. The program can choose others after that.
  UI_SelectSkin("");
  SetDesignSize(grid_.width, grid_.height, grid_.columns, grid_.rows);
  // The core reaches the panel through these hooks.
  Upward.widgetSubscribers = &SubscribersOf;
  Upward.findPage = &TWFpage::Find;
  Upward.waitForEvent = &UI_Wait;
  // Whatever other threads post to the panel is served on the GUI thread.
  TWFpanelPosts::Attach([this] { UI_Post([this] { ServePosts(); }); });
}

TWFpanel::~TWFpanel() {
  TWFpanelPosts::Attach(nullptr);
  // The hooks `findPage` and `waitForEvent` stay, because they also work without a panel.
  Upward.widgetSubscribers = nullptr;
  commandThread_.End();  // waits for a command that still runs, because the command may use the panel
  // No control is held any more. Drivers go on reading the pressed states of the controls, so these become 0.
  for (int id = 0; id < widgetCount; ++id) UI_PressedState(id) = 0;
  ThePanel = nullptr;
}

// The run.

void TWFpanel::SetDesignSize(int width, int height, int columns, int rows) {
  // A cell is one pixel smaller than it could be, so some pixels are always left over. They become the
  // margins.
  const int cellWidth = width / columns - 1;
  const int cellHeight = height / rows - 1;
  grid_ = {.width = width,
           .height = height,
           .columns = columns,
           .rows = rows,
           .cellWidth = cellWidth,
           .cellHeight = cellHeight,
           .marginX = (width - cellWidth * columns) / 2,
           .marginY = (height - cellHeight * rows) / 2};
  // Until SetWindowSize says otherwise, the window is as large as the design.
  SetWindowSize(width, height);
  ResizeLayers(width, height);  // the pictures into which the pages are drawn
  // The crash screen will cover the panel, and has to know its size.
  Upward.screenWidth = width;
  Upward.screenHeight = height;
}

void TWFpanel::SetWindowSize(int width, int height) {
  window_ = {width, height};
}

void TWFpanel::ParseOptions() {
  TWFlogger& logger = TWFlogger::Instance();
  logger.CleanLog();              // deletes the oldest files when all take too much room
  logger.CreateErrorLogThread();  // brings the indexes of the log files up to date, on a thread
  if (!TheApp->commandLine.Contains("-no_logs")) logger.OpenLogFile(/*continued=*/false);
  if (TheApp->commandLine.Contains("-showcursor")) showCursor_ = true;
  // The numbers of these options are pixels. Unless told otherwise, the log gets as much room as the panel.
  logWidth_ = NumberAfter("-xlog=").value_or(window_.width);
  // The place on the desktop at which the window of RunFullScreen begins.
  corner_ = {NumberAfter("-xpos=").value_or(corner_.x), NumberAfter("-ypos=").value_or(corner_.y)};
}

int TWFpanel::RunWindowed(std::string_view title) {
  ParseOptions();
  setWindowFlags(Qt::Window | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowSystemMenuHint |
                 Qt::WindowMinimizeButtonHint | Qt::WindowCloseButtonHint);
  setWindowTitle(QString::fromUtf8(title));
  // Pages are drawn without scaling, so the window has the size of the design and cannot be resized.
  // SetWindowSize is meant for the full-screen window.
  setFixedSize(grid_.width, grid_.height);
  move(100, 100);
  return Run();
}

int TWFpanel::RunFullScreen() {
  ParseOptions();
  setWindowFlags(Qt::Window | Qt::FramelessWindowHint);
  setWindowTitle(QString::fromStdString(TheApp->programName));
  // The log has its place at the right of the pages. Where the screen is too narrow to show the log there,
  // the operator can swipe to the left, which lays the log over the pages.
  setGeometry(corner_.x, corner_.y, window_.width + logWidth_, window_.height);
  setCursor(showCursor_ ? Qt::ArrowCursor : Qt::BlankCursor);
  return Run();
}

int TWFpanel::Run() {
  logWindow_ = std::make_unique<TWFlogwnd>(*this, logWidth_);
  LoadFonts();
  LoadSkinImages();
  show();
  OnStart();
  activateWindow();
  // InitParameters makes the parameters, and starts the thread that boots the program while the panel runs.
  TheApp->InitParameters();

  const int result = RunModal();
  // The monitors are windows of their own, and would stay open without the panel.
  HUDwnd::CloseAll();
  OnEnd();
  commandThread_.End();  // waits for a command that still runs
  // After a restore the program pauses before it shuts down and starts again. The panel stands still
  // meanwhile, but the web server still answers browsers.
  if (result == dataRestored) plat::sleep_ms(pauseAfterRestoreMs);
  return result;
}

void TWFpanel::EndModal(int result) {
  // When another thread calls, the GUI thread may be waiting for a command, and does the rest only after
  // that. IsEnding returns true at once, so that such a command can be cut short.
  isEnding_ = true;
  UI_PostOrRun([this, result] {
    // The panel's run cannot end before the runs of the windows that are open over the panel. So these end
    // too.
    for (TWFwnd* window : OpenWindows()) {
      if (window != this) window->EndModal(unanswered);
    }
    TWFwnd::EndModal(result);
  });
}

void TWFpanel::SetSkin(std::string_view name) {
  UI_PostOrRun([this, name = std::string(name)] {
    UI_SelectSkin(name);
    // Before the run has loaded a skin, choosing one is enough: the run will load it.
    if (!skinLoaded_) return;
    LoadSkinImages();
    LoadFonts();
    ShowPage("");  // shows the current page anew
  });
}

void TWFpanel::LoadFonts() {
  UI_LoadFonts();
}

void TWFpanel::LoadSkinImages() {
  UI_LoadSkinImages();
  // The layout editor is closed, because the layouts that it has been changing are replaced here.
  editor_.Reset();
  for (TWFpage* page : TWFpage::All()) page->LoadLayout();
  skinLoaded_ = true;
}

void TWFpanel::StartRemotePanel(int portOffset) {
  remotePanel_.reset();  // an earlier remote panel still holds the port that the new one needs
  remotePanel_ = std::make_unique<TWFrpanel>(portOffset);
}

void TWFpanel::DockLogWindow() {
  UI_PostOrRun([this] {
    if (logWindow_) logWindow_->Dock();
  });
}

void TWFpanel::CloseLogOverlay() {
  UI_PostOrRun([this] {
    if (logWindow_) logWindow_->CloseOverlay();
  });
}

void TWFpanel::OverlayLogWindow() {
  UI_PostOrRun([this] {
    if (logWindow_) logWindow_->Overlay();
  });
}

void TWFpanel::ShowLogWindow(int x, int y, int width, int height) {
  UI_PostOrRun([=, this] {
    if (logWindow_) logWindow_->Embed(x, y, width, height);
  });
}

// Keys.

void TWFpanel::keyPressEvent(QKeyEvent* event) {
  event->accept();
  // F11 writes all errors that are registered, with their texts, into a file.
  if (event->key() == Qt::Key_F11) {
    return TheApp->DumpErrors();
  }
  if (ServeToolKey(*event)) return;  // a key of the monitors or of the layout editor
  const QString text = event->text();
  // `key` is the typed character, or 0 for a key that types none, such as Shift. The program's own panel gets
  // the character first, by OnKey. When OnKey returns true, the key does nothing else.
  const int key = event->key() == Qt::Key_Escape ? escape : text.isEmpty() ? 0 : text.front().unicode();
  if (key == 0 || OnKey(key)) return;
  // Escape ends the program. H hides the mouse pointer, and S shows it again.
  switch (key) {
    case escape:
      return EndModal(closed);
    case 'H':
    case 'h':
      return setCursor(Qt::BlankCursor);
    case 'S':
    case 's':
      return setCursor(Qt::ArrowCursor);
    default:
      return;
  }
}

void TWFpanel::closeEvent(QCloseEvent* event) {
  // Closing ends the run. The window itself stays, because the program still uses it while it shuts down.
  event->ignore();
  EndModal(closed);
}

void TWFpanel::moveEvent(QMoveEvent*) {
  // The crash screen will cover the panel, and has to know its place.
  Upward.screenLeft = geometry().left();
  Upward.screenTop = geometry().top();
}

// Widgets.

TWFwidget& TWFpanel::Widget(int id) {
  // The first widget is the blank one. It belongs to no control, and stands in for every id out of range.
  TWFwidget& widget = widgets_[IsControlId(id) ? static_cast<std::size_t>(id) : 0];
  // Many pages use the same ids. A page that is refreshed out of sight must not change the widget of another
  // page, so it gets the blank widget instead. Only the GUI thread refreshes pages, so a call from another
  // thread does not come from such a page's refresh.
  const bool isForeign = UI_IsGuiThread() && hiddenPage_ && widget.ownerPage != hiddenPage_;
  return isForeign ? widgets_.front() : widget;
}

TWFwidget& TWFpanel::WidgetOf(const TWFpage& page, int id) {
  // GetWidget finds only the widgets of the pages that are shown. Widget also finds those of hidden pages.
  if (Shows(page)) return GetWidget(id);
  // A page that is not shown gets only the widgets that were last created for the page itself.
  TWFwidget& widget = Widget(id);
  return widget.ownerPage == &page ? widget : widgets_.front();
}

TWFwidget& TWFpanel::MakeWidget(const TWFcontrol& control) {
  // The panel makes no controls while it refreshes a hidden page. So Widget returns the blank widget here
  // only for an id out of range.
  TWFwidget& widget = Widget(control.id);
  if (!IsControlId(control.id)) return widget;  // the blank widget, which has to stay blank
  // Attach turns the widget into this control, but leaves out its place and its look. Create does all of it.
  // A page out of sight is not drawn, so Attach is enough for its widgets.
  worksOutOfSight_ ? widget.Attach(*this, control) : widget.Create(*this, control);
  return widget;
}

void TWFpanel::EnableControls(bool enable, std::initializer_list<int> ids) {
  for (const int id : ids) Widget(id).Enable(enable);
}

void TWFpanel::ShowControls(bool show, std::initializer_list<int> ids) {
  for (const int id : ids) Widget(id).Show(show);
}

void TWFpanel::SignalWidget(int id, bool on) {
  Widget(id).subscribers.QueueFlag(on);
}

// Message boxes.

bool TWFpanel::AddModalBox(TWFwnd& box) {
  if (modalBoxes_.size() == mostModalBoxes) return false;
  modalBoxes_.push_back(&box);
  return true;
}

void TWFpanel::RemoveModalBox(TWFwnd& box) {
  std::erase(modalBoxes_, &box);
  // There is room for another box now, for which an error may be waiting.
  errors_.ShowSoon();
}

TWFwnd* TWFpanel::GetTopModalBox() const {
  return modalBoxes_.empty() ? nullptr : modalBoxes_.back();
}
