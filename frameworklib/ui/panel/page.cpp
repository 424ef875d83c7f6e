#include "frameworklib/ui/panel/page.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "frameworklib/ui/panel/panel.h"

namespace {

/// Constant-initialised, so that a page may be made before anything else of the program.
constinit std::vector<TWFpage*> pages;

/// Of the control `i` of a run.
std::string NameInRun(std::string_view name, int i) {
  return i == 0 ? std::string(name) : fmt::format("{}+{}", name, i);
}

std::vector<std::string> SplitCaption(std::string_view caption) {
  std::vector<std::string> parts;
  for (std::size_t end = 0; end != std::string_view::npos; caption.remove_prefix(end + 1)) {
    end = caption.find('|');
    parts.emplace_back(caption.substr(0, end));
    if (end == std::string_view::npos) break;
  }
  return parts;
}

}  // namespace

TWFpage::TWFpage(std::string_view name, std::span<const TWFdeclaration> declarations)
    : name_(name), declarations_(declarations) {
  pages.push_back(this);
}

TWFpage::~TWFpage() {
  std::erase(pages, this);
}

const std::vector<TWFpage*>& TWFpage::All() {
  return pages;
}

TWFpage* TWFpage::Find(std::string_view name) {
  const auto found = std::ranges::find(pages, name, [](const TWFpage* page) { return page->Name(); });
  return found == pages.end() ? nullptr : *found;
}

void TWFpage::Draw(TWFwnd& window) {
  window.SetBackground(nullptr);
  window.RestoreBackground(0, 0, 0, 0);
}

TWFwidget& TWFpage::GetWidget(int id) {
  TWFwnd* const window = owner;
  return window ? window->GetWidget(id) : ThePanel->GetWidget(id);
}

// Constant tables.

void TWFpage::BuildControlTable() {
  if (controls_.empty()) Expand(declarations_, 0, 0);
}

void TWFpage::Expand(std::span<const TWFdeclaration> declarations, double offsetX, double offsetY) {
  for (const TWFdeclaration& one : declarations) {
    if (!one.include.empty()) {
      presetId = one.id;
      Expand(one.include, one.x, one.y);
      continue;
    }
    const std::string_view caption = one.caption;
    const bool split = one.count > 1 && caption.find('|') != std::string_view::npos;
    const std::vector<std::string> parts = split ? SplitCaption(caption) : std::vector<std::string>{};
    for (int i = 0; i < one.count; ++i) {
      TWFcontrol control{.id = one.id + i,
                         .style = one.style,
                         .x = one.x + i * one.stepX + offsetX,
                         .y = one.y + i * one.stepY + offsetY,
                         .width = one.width,
                         .height = one.height,
                         .icon = one.icon,
                         .name = NameInRun(one.name, i),
                         .caption = std::string(caption),
                         .ownerPage = this};
      const auto part = static_cast<std::size_t>(i);
      if (split) control.caption = part < parts.size() ? parts[part] : std::string();
      controls_.push_back(std::move(control));
    }
  }
}

// Declaring by calls.

void TWFpage::ClearControls() {
  controls_.clear();
  right_ = bottom_ = 0;
}

void TWFpage::AddControls(TWFpage& target, int count, double stepX, double stepY, double x, double y,
                          double width, double height, std::string_view icon, std::uint32_t style,
                          int firstId, std::string_view name, const std::vector<std::string>& captions) {
  for (int i = 0; i < count; ++i) {
    const int id = firstId + i;
    const auto own = static_cast<std::size_t>(i);
    TWFcontrol control{.id = id,
                       .style = style,
                       .x = x + i * stepX,
                       .y = y + i * stepY,
                       .width = width,
                       .height = height,
                       .icon = std::string(icon),
                       .name = fmt::format("{} ({})", NameInRun(name, i), id),
                       .caption = {},
                       .ownerPage = target.declaringPage_ ? target.declaringPage_ : &target};
    if (!captions.empty()) control.caption = own < captions.size() ? captions[own] : captions[0];
    target.right_ = std::max(target.right_, control.x + width);
    target.bottom_ = std::max(target.bottom_, control.y + height);
    target.controls_.push_back(std::move(control));
  }
}

void TWFpage::AddControlsCopy(TWFpage& target, int count, double stepX, double stepY, double x, double y,
                              double width, double height, std::string_view icon, std::uint32_t style,
                              int firstId, std::string_view name, const std::vector<std::string>& captions) {
  const std::size_t first = target.controls_.size();
  AddControls(target, count, stepX, stepY, x, y, width, height, icon, style, firstId, name, captions);
  for (std::size_t i = first; i < target.controls_.size(); ++i) {
    target.controls_[i].name = NameInRun(name, static_cast<int>(i - first));
  }
}

TWFpage* TWFpage::EmbedPage(std::string_view name, int preset) {
  if (ThePanel->IsLocked()) return nullptr;
  TWFpage* const page = Find(name);
  if (!page) return nullptr;

  TWFwnd* const window = owner;
  page->owner = window;
  TWFpage* const outer = std::exchange(declaringPage_, page);
  page->DeclareControls(*this, false);
  declaringPage_ = outer;
  presetId = preset;
  if (window) window->PushPage(*page);
  return page;
}

bool TWFpage::HasControl(int id) const {
  return std::ranges::find(controls_, id, &TWFcontrol::id) != controls_.end();
}
