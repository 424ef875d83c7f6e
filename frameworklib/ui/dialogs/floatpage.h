#pragma once

#include "frameworklib/ui/panel/guest_page.h"
#include "frameworklib/ui/window/modal.h"

/// Shows a page in a frame over the panel, near the last touch. What lies behind the frame is blurred. A
/// touch beside the frame closes the window. GUI thread.
class TWFfloatpage : public TWFmodal {
 public:
  /// Draws a frame over the panel, near the last touch, and `page` in this frame. The frame is as large as
  /// the page needs, as far as the panel has room.
  explicit TWFfloatpage(TWFpage& page);

  void OnButtonDown(int kind, int x, int y) override;
  void OnCommand(const TWFcommand& command) override;

 protected:
  void OnRefreshTimer() override;

 private:
  TWFguestPage page_;
  int x_ = 0, y_ = 0, width_ = 0, height_ = 0;  ///< the frame, in pixels of the panel
};
