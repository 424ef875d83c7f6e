#include "frameworklib/ui/monitors/fb_monitor.h"

#include <fmt/format.h>

#include <bit>

#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/gateway/function_block.h"
#include "frameworklib/automation/gateway/gateway.h"

namespace {

constexpr int windowWidth = 180;
/// The time between two reports of the gateway while the window is open.
constexpr int reportsEveryMs = 5;

}  // namespace

void TWFfbMonitor::Open(int x, int y, const std::shared_ptr<IOB_FB>& block) {
  if (IsOpen()) return Close();
  if (!block) return;
  block_ = block;
  name_ = block->Name();
  Update();  // works out the size of the window
  HUDwnd::Open({x, y}, Size(), name_, {.refreshMs = 100});
  block->SetOutputMode(reportsEveryMs);
}

void TWFfbMonitor::Close() {
  if (const auto block = std::exchange(block_, {}).lock()) block->SetOutputMode(0);
  HUDwnd::Close();
}

std::vector<TWFfbMonitor::Row> TWFfbMonitor::Rows(const IOB_FB& block) {
  std::vector<Row> rows;
  // Adds a group of rows, with an empty row between it and the group before. `labelEnd` is put behind each
  // label. Only the block's inputs and results, which are in `display.values`, have a colon there.
  const auto add = [&](const std::vector<IOB_FB::Shown>& group, std::string_view labelEnd) {
    if (!rows.empty() && !group.empty()) rows.emplace_back();
    for (const auto& [name, value, isReal] : group) {
      rows.push_back({name + std::string(labelEnd),
                      isReal ? fmt::format("{:.4f}", std::bit_cast<float>(value)) : std::to_string(value)});
    }
  };
  // `computed` holds further figures, which were computed from the values of the block.
  const IOB_FB::Display display = block.UpdateDisplay();
  add(display.values, ":");
  add(display.computed, "");
  add(display.parameters, "");
  return rows;
}

std::shared_ptr<IOB_FB> TWFfbMonitor::FindBlock() const {
  const std::shared_ptr<IOB_FB> shown = block_.lock();
  std::shared_ptr<IOB_FB> namesake;
  for (const auto& gateway : TheBus.Gateways()) {
    for (const auto& block : gateway->Blocks()) {
      if (block == shown) return shown;
      if (!namesake && block->Name() == name_) namesake = block;
    }
  }
  // During a restart the new block is not taken before the cycle runs. Until then the gateway may not have
  // the block yet, so it could not be asked for the block's values.
  return namesake && TheAutomation && TheAutomation->IsRunning() ? namesake : shown;
}

void TWFfbMonitor::Update() {
  const std::shared_ptr<IOB_FB> block = FindBlock();
  if (!block) {
    // The labels stay, but without a block they have no values.
    for (Row& row : rows_) row.value.clear();
    return;
  }
  // After a restart of the machine FindBlock returns a new block. The gateway then has to be told to report
  // the values of that block.
  if (std::exchange(block_, block).lock() != block) block->SetOutputMode(reportsEveryMs);
  rows_ = Rows(*block);
  Resize({windowWidth, HeightFor(static_cast<int>(rows_.size()))});
}

void TWFfbMonitor::DrawFrame(TWFdc& dc) {
  for (int i = 0; const Row& row : rows_) DrawCell(dc, row.label, 5, 95, i++, DT_RIGHT);
}

void TWFfbMonitor::DrawValues(TWFdc& dc) {
  for (int i = 0; const Row& row : rows_) DrawCell(dc, row.value, 95, 175, i++, DT_RIGHT);
}
