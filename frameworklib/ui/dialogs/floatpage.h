#pragma once

#include <optional>

#include "frameworklib/ui/panel/guest_page.h"
#include "frameworklib/ui/window/modal.h"

/// A page in a frame over the blurred screen, near the last touch. A touch beside it closes it. GUI thread.
class TWFfloatpage : public TWFmodal {
 public:
  /// A width or height of 0 (in cells) is the page's own.
  TWFfloatpage(TWFpage& page, double columns, double rows);

  void OnButtonDown(int kind, int x, int y) override;
  void OnCommand(int id, int param, bool onCommandThread) override;

 protected:
  void OnRefreshTimer() override;

 private:
  TWFguestPage page_;
  int x_ = 0, y_ = 0, width_ = 0, height_ = 0;  ///< pixels
};
