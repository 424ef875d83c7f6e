#include "frameworklib/ui/monitors/drv_monitor.h"

#include <fmt/format.h>

#include <algorithm>

#include "frameworklib/automation/automation.h"
#include "frameworklib/ui/monitors/edit_box.h"
#include "frameworklib/ui/window/gui_thread.h"

namespace {

constexpr int columnWidth = 160;
/// The most columns and rows that are shown. The driver's table may have more.
constexpr std::size_t mostColumns = 8, mostRows = 64;
/// The title and its buttons need the width of two columns.
constexpr int leastColumns = 2;

/// The title bar's buttons that do not set the debug level, which tells how much the driver logs. Buttons 0
/// to 5 set the debug level to their number.
enum Button { txButton = 6, rxButton, dictionaryButton };

/// Grey levels of a field's text: right after a change of the value, and some time later. A forced field is
/// nearly black.
constexpr int changedLevel = 255, restingLevel = 199;
constexpr TWFcolour forcedColour = 0x010000;

}  // namespace

void TWFdrvMonitor::Open(int x, int y, const std::shared_ptr<TWFdrv>& driver) {
  if (!driver || !driver->device) return;
  if (IsOpen()) return Close();
  if (driver->GetIoList().rows.empty()) return;
  driver_ = driver;
  name_ = driver->Name();
  // Forgets how brightly the fields were shown, so that all fields with another value than 0 light up once.
  fades_.clear();
  Update();  // works out the size of the window
  HUDwnd::Open({x, y}, Size(), name_, {.refreshMs = 100, .titleFormat = DT_LEFT});
}

TWFdrvPtr TWFdrvMonitor::FindDriver() const {
  const TWFdrvPtr shown = driver_.lock();
  const std::vector<TWFdrvPtr> drivers = TheAutomation ? TheAutomation->Drivers() : std::vector<TWFdrvPtr>();
  if (std::ranges::count(drivers, shown) != 0) return shown;
  // The window shows the data of a driver's device, so the new driver must have a device, too.
  const auto namesake = std::ranges::find_if(
      drivers, [&](const TWFdrvPtr& one) { return one->device && one->Name() == name_; });
  // Without a new driver the old one is still shown, because its last values may tell why the machine has
  // stopped. The machine object keeps the old drivers until its next start.
  return namesake == drivers.end() ? shown : *namesake;
}

void TWFdrvMonitor::Update() {
  const TWFdrvPtr driver = FindDriver();
  driver_ = driver;
  columns_ = driver ? UI_ReadIo(*driver) : std::vector<TWFioGroup>();
  // Without a driver there is nothing to show, and the window keeps its size.
  if (columns_.empty()) return;
  columns_.resize(std::min(columns_.size(), mostColumns));
  std::size_t rows = 0;
  for (TWFioGroup& column : columns_) {
    column.resize(std::min(column.size(), mostRows));
    rows = std::max(rows, column.size());
  }
  Resize(
      {std::max<int>(std::ssize(columns_), leastColumns) * columnWidth, HeightFor(static_cast<int>(rows))});
}

void TWFdrvMonitor::DrawFrame(TWFdc& dc) {
  const TWFdrvPtr driver = driver_.lock();
  if (!driver) return;
  // "LOG" sets the debug level to 0, at which the driver logs least, and is lit at all other levels. The
  // buttons "1" to "5" set the level of that number, and are lit at that level. `txButton` is the index of
  // the button behind them.
  const int level = driver->debugLevel;
  std::vector<TitleButton> buttons = {{"LOG", level != 0}};
  for (int one = 1; one < txButton; ++one) buttons.push_back({std::to_string(one), one == level});
  buttons.insert(buttons.end(),
                 {{"TX", driver->device->logTx}, {"RX", driver->device->logRx}, {"DICT", isDumping_}});
  DrawTitleButtons(dc, buttons);
  if (columns_.size() > 1) DrawColumnLines(dc, columnWidth);
}

void TWFdrvMonitor::DrawValues(TWFdc& dc) {
  for (int column = 0; column < std::ssize(columns_); ++column) {
    for (int row = 0; const TWFioCell& cell : columns_[column]) {
      dc.SetTextColor(FadedColour(cell, column, row));
      DrawIo(dc, cell, 5 + column * columnWidth, row++);
    }
  }
}

TWFcolour TWFdrvMonitor::FadedColour(const TWFioCell& cell, int column, int row) {
  if (cell.kind == TWFioCell::title) return white;
  Fade& fade = fades_[{column, row}];
  if (std::exchange(fade.value, cell.value) != cell.value) fade.level = changedLevel;
  const int level = std::exchange(fade.level, std::max(fade.level - 1, restingLevel));
  return cell.isForced ? forcedColour : UI_RGB(level, level, level);
}

void TWFdrvMonitor::DrawIo(TWFdc& dc, const TWFioCell& cell, int x, int row) {
  // A title, and the row that shows a whole object, consist of a single text.
  if (cell.kind != TWFioCell::field) return DrawCell(dc, cell.text, x, x + 153, row, DT_LEFT);
  // A single bit shows its place in the object, and its value as a lamp, which is white for 1.
  DrawCell(dc, cell.name, x, x + 90, row, DT_RIGHT);
  DrawCell(dc, cell.IsBit() ? fmt::format("bit {}", cell.bits.offset) : cell.text, x + 90, x + 150, row,
           DT_RIGHT);
  if (!cell.IsBit()) return;
  dc.DrawEllipse({x + 95, RowTop(row) + 3, x + 104, RowTop(row) + 12},
                 {.fill = cell.value != 0 ? white : grey, .outline = TWFpen{light}});
}

void TWFdrvMonitor::OnClick(bool withControlKey, TWFpoint point) {
  const int column = point.x / columnWidth, row = RowAt(point.y);
  const TWFdrvPtr driver = driver_.lock();
  if (!driver || column >= std::ssize(columns_) || row >= std::ssize(columns_[column])) return;
  const TWFioCell& cell = columns_[column][row];
  if (withControlKey) {
    UI_ToggleForce(*driver, cell);  // does nothing for a row that is no field, such as a title
  } else if (cell.IsBit()) {
    UI_InvertForcedValue(*driver, cell);  // does nothing for a bit that is not forced
  } else if (cell.isForced) {
    AskForValue(cell, column, row);
  }
}

void TWFdrvMonitor::AskForValue(const TWFioCell& cell, int column, int row) {
  const int x = column * columnWidth;
  // The number that the engineer types is meant for the driver that is shown now. If that driver is gone when
  // he presses Enter, the number is dropped.
  TWFdrvMonitorEditBox::Open(*Window(), {x + 100, RowTop(row), x + 156, RowTop(row + 1)}, TitleFont(),
                             [meant = driver_, cell](std::int64_t value) {
                               if (const auto driver = meant.lock()) UI_SetForcedValue(*driver, cell, value);
                             });
}

void TWFdrvMonitor::OnTitleButton(int index) {
  const TWFdrvPtr driver = driver_.lock();
  if (!driver) return;
  ACC_DEV& device = *driver->device;
  switch (index) {
    case txButton:
      device.logTx = !device.logTx;
      break;
    case rxButton:
      device.logRx = !device.logRx;
      break;
    case dictionaryButton:
      DumpDictionaries(*driver);
      break;
    default:
      // The buttons "LOG" and "1" to "5" set the debug levels 0 to 5, which are also their indices.
      driver->debugLevel = index;
  }
  // The settings are kept for the program's next start.
  if (TheAutomation) TheAutomation->SaveDebugFlags();
}

void TWFdrvMonitor::DumpDictionaries(TWFdrv& driver) {
  isDumping_ = true;
  Repaint();
  // Reading hundreds of objects takes seconds. So another thread does it, and the windows are still drawn
  // meanwhile.
  plat::Event done;
  const plat::Thread dump("Dictionaries", plat::Priority::normal, [&] {
    driver.DumpDictionaries();
    done.set();
  });
  UI_Wait(done, plat::forever);
  isDumping_ = false;
}
