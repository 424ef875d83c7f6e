#include "pages/kit/operator_page.h"

#include <algorithm>
#include <tuple>

#include "frameworklib/core/app.h"
#include "frameworklib/core/upward.h"

namespace {

/// Calls `act` for each id in the ranges.
void ForEach(std::initializer_list<ControlRange> ranges, const std::function<void(int id)>& act) {
  for (const ControlRange& range : ranges) {
    for (int id = range.first; id <= range.last; ++id) act(id);
  }
}

}  // namespace

void OperatorPage::DeclareControls(TWFpage& target, bool /*outOfSight*/) {
  // Removes what this page has declared for itself before. When another page embeds this one, `target` is
  // that page, which keeps its controls.
  ClearControls();
  statuses_.clear();
  PageBuilder builder(target, statuses_);
  Declare(builder);
}

bool OperatorPage::RunCommand(const TWFcommand& command, CommandTable table) {
  if (!RunCommandTable(command, table)) return OnOtherCommand(command);
  SSE_NotifyChannel(sseParameters);  // the handler may have changed parameters
  return true;
}

void OperatorPage::ShowStatus(const std::function<int(StatusCode)>& readStatus) {
  for (const auto& [id, code] : statuses_) GetWidget(id).SetState(readStatus(code));
}

void OperatorPage::Enable(bool enable, std::initializer_list<ControlRange> ids) {
  ForEach(ids, [&](int id) { GetWidget(id).Enable(enable); });
}

void OperatorPage::Show(bool show, std::initializer_list<ControlRange> ids) {
  ForEach(ids, [&](int id) { GetWidget(id).Show(show); });
}

void OperatorPage::SetScrollRange(ScrollRange range) {
  TWFwidget& bar = GetWidget(ID_SCROLL);
  // A page that is not shown can get a blank widget, with the id 0, in place of its scroll bar. That widget
  // ignores all calls. But the lines below would write its members, although other pages use it too.
  if (bar.id == 0) return;
  const int position = std::clamp(range.position, 0, std::max(0, range.total - range.visible));
  const auto wanted = std::tuple(range.total, range.visible, position, range.pageStep);

  // Other threads draw too, so the numbers change only under the drawing lock.
  const auto drawing = Window().LockDrawing();
  auto shown = std::tie(bar.rowsTotal, bar.rowsVisible, bar.scrollPosition, bar.pageStep);
  if (shown == wanted) return;
  shown = wanted;
  bar.Draw();
}

void Redisplay() {
  ThePanel->ShowPage("");
}

int UserLevel() {
  return TheApp->login.with([](const TWFlogin& login) { return login.userLevel; });
}
