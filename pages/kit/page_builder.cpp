#include "pages/kit/page_builder.h"

#include "frameworklib/ui/panel/page.h"
#include "frameworklib/ui/panel/panel_api.h"
#include "platform/number.h"

namespace {

/// Returns the description of one control, as TWFpage::AddControls takes it.
TWFcontrolRun OneControl(ControlId id, PageFace face, std::uint32_t style, PagePlace place) {
  return {.id = id,
          .name = id.name,
          .captions = {std::string(face.caption)},
          .icon = face.icon,
          .style = style,
          .x = place.x,
          .y = place.y,
          .width = place.width,
          .height = place.height};
}

}  // namespace

double PixelsBelow(double y, int pixels) {
  const TWFpanelApi::Grid& grid = ThePanel->Design();
  // The pixel at which the panel places `y` is computed as in TWFwndApi::ComputePosition.
  return Pixels(plat::clamp_to_integer<int>(grid.cellHeight * y + grid.marginY) + pixels);
}

PageBuilder::Added PageBuilder::Add(ControlId id, PageFace face, std::uint32_t style, PagePlace place) {
  target_.AddControls(OneControl(id, face, style, place));
  return {id, statuses_};
}

PageBuilder::Added PageBuilder::AddWithPlainName(ControlId id, PageFace face, std::uint32_t style,
                                                 PagePlace place) {
  target_.AddControlsCopy(OneControl(id, face, style, place));
  return {id, statuses_};
}

void PageBuilder::AddRow(ControlId first, const std::vector<std::string>& captions, std::uint32_t style,
                         PagePlace place) {
  TWFcontrolRun row = OneControl(first, "", style, place);
  row.captions = captions;
  row.count = static_cast<int>(captions.size());
  row.stepX = place.width;
  target_.AddControls(row);
}

PageBuilder::Added PageBuilder::Label(PageFace text, std::uint32_t style, PagePlace place) {
  // All these texts have the name "label++". Layout files tell them apart by the id, which Add puts behind
  // the name.
  return Add(ID_TEXT1[labels_++].Named("label++"), text, UI_LABEL | style, place);
}

void PageBuilder::Frame(std::string_view title, PagePlace place, std::uint32_t style) {
  AddWithPlainName({0, ""}, title, UI_GROUP | style, place);
}

void PageBuilder::Embed(std::string_view menu, int selectedId) {
  target_.EmbedPage(menu, selectedId);
}

void PageBuilder::Embed(std::string_view page) {
  Embed(page, target_.presetId);
}
