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

/// For the operator to read what was restored.
constexpr int pauseMs = 2500;

constexpr int escape = 27;

TWFsubscriberList* SubscribersOf(int widget) {
  return ThePanel && TWFpanel::IsControlId(widget) ? &ThePanel->Widget(widget).subscribers : nullptr;
}

/// The number that follows `option` in the command line; 0 when there is none behind it.
std::optional<int> NumberAfter(std::string_view option) {
  const std::string& line = TheApp->commandLine.line;
  const std::size_t found = line.find(option);
  if (found == std::string::npos) return std::nullopt;
  return std::atoi(line.c_str() + found + option.size());
}

QSize DesktopSize() {
  const QScreen* const screen = QGuiApplication::primaryScreen();
  return screen ? screen->size() : QSize();
}

}  // namespace

plat::Shared<std::uint8_t>& UI_PressedState(int id) {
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
  // From the beginning: commands on other threads may write to a widget before its page is first shown.
  for (int id = 0; id < widgetCount; ++id) Widget(id).Install(*this, UI_PressedState(id));
  UI_SelectSkin("");
  SetDesignSize(grid_.width, grid_.height, grid_.columns, grid_.rows);
  Upward.widgetSubscribers = &SubscribersOf;
  Upward.findPage = &TWFpage::Find;
  Upward.waitForEvent = &UI_Wait;
  TWFpanelPosts::Attach([this] { UI_Post([this] { ServePosts(); }); });
}

TWFpanel::~TWFpanel() {
  TWFpanelPosts::Attach(nullptr);
  Upward.widgetSubscribers = nullptr;
  commandThread_.End();
  for (int id = 0; id < widgetCount; ++id) UI_PressedState(id) = 0;
  ThePanel = nullptr;
}

// The run.

void TWFpanel::SetDesignSize(int width, int height, int columns, int rows) {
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
  SetWindowSize(width, height);
  ResizeLayers(width, height);
  Upward.screenWidth = width;
  Upward.screenHeight = height;
}

void TWFpanel::SetWindowSize(int width, int height) {
  window_ = {width, height};
}

void TWFpanel::ParseOptions() {
  TWFlogger& logger = TWFlogger::Instance();
  logger.CleanLog();
  logger.CreateErrorLogThread();
  if (!TheApp->commandLine.Contains("-no_logs")) logger.OpenLogFile(false);
  if (TheApp->commandLine.Contains("-showcursor")) showCursor_ = true;
  logWidth_ = NumberAfter("-xlog=").value_or(window_.width);
  corner_ = {NumberAfter("-xpos=").value_or(corner_.x), NumberAfter("-ypos=").value_or(corner_.y)};
}

int TWFpanel::RunWindowed(std::string_view title) {
  ParseOptions();
  setWindowFlags(Qt::Window | Qt::CustomizeWindowHint | Qt::WindowTitleHint | Qt::WindowSystemMenuHint |
                 Qt::WindowMinimizeButtonHint | Qt::WindowCloseButtonHint);
  setWindowTitle(QString::fromUtf8(title));
  setFixedSize(grid_.width, grid_.height);
  move(100, 100);
  return Run();
}

int TWFpanel::RunFullScreen() {
  ParseOptions();
  setWindowFlags(Qt::Window | Qt::FramelessWindowHint);
  setWindowTitle(QString::fromStdString(TheApp->programName));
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
  TheApp->InitParameters();

  const int result = RunModal();
  HUDwnd::CloseAll();
  OnEnd();
  commandThread_.End();
  if (result == dataRestored) plat::sleep_ms(pauseMs);
  return result;
}

void TWFpanel::EndModal(int result) {
  isEnding_ = true;
  UI_PostOrRun([this, result] {
    // The program ends, and so do the windows that are still open over the panel.
    for (TWFwnd* window : OpenWindows()) {
      if (window != this) window->EndModal(unanswered);
    }
    TWFwnd::EndModal(result);
  });
}

void TWFpanel::SetSkin(std::string_view name) {
  UI_PostOrRun([this, name = std::string(name)] {
    UI_SelectSkin(name);
    if (!skinLoaded_) return;
    LoadSkinImages();
    LoadFonts();
    ShowPage("");
  });
}

void TWFpanel::LoadFonts() {
  UI_LoadFonts();
}

void TWFpanel::LoadSkinImages() {
  UI_LoadSkinImages();
  editor_.Reset();
  for (TWFpage* page : TWFpage::All()) page->LoadLayout();
  skinLoaded_ = true;
}

void TWFpanel::StartRemotePanel(int portOffset) {
  remotePanel_.reset();  // the old one has the port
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
  if (event->key() == Qt::Key_F11) {
    return TheApp->DumpErrors();
  }
  if (ServeToolKey(*event)) return;
  const QString text = event->text();
  const int key = event->key() == Qt::Key_Escape ? escape : text.isEmpty() ? 0 : text.front().unicode();
  if (key == 0 || OnKey(key)) return;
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
  event->ignore();
  EndModal(closed);
}

void TWFpanel::moveEvent(QMoveEvent*) {
  Upward.screenLeft = geometry().left();
  Upward.screenTop = geometry().top();
}

// Widgets.

TWFwidget& TWFpanel::Widget(int id) {
  TWFwidget& widget = widgets_[IsControlId(id) ? static_cast<std::size_t>(id) : 0];
  // Many pages use the same ids: a page out of sight must not change the widget of another one.
  const bool isForeign = UI_IsGuiThread() && hiddenPage_ && widget.ownerPage != hiddenPage_;
  return isForeign ? widgets_.front() : widget;
}

TWFwidget& TWFpanel::WidgetOf(const TWFpage& page, int id) {
  if (Shows(page)) return GetWidget(id);
  TWFwidget& widget = Widget(id);
  return widget.ownerPage == &page ? widget : widgets_.front();
}

TWFwidget& TWFpanel::MakeWidget(const TWFcontrol& control) {
  TWFwidget& widget = Widget(control.id);
  if (!IsControlId(control.id)) return widget;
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
  errors_.ShowSoon();
}

TWFwnd* TWFpanel::GetTopModalBox() const {
  return modalBoxes_.empty() ? nullptr : modalBoxes_.back();
}
