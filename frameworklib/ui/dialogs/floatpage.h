#pragma once

#include "frameworklib/ui/panel/guest_page.h"
#include "frameworklib/ui/window/modal.h"

/// A page in a frame over the blurred screen, near the last touch. A touch beside it closes it. GUI thread.
class TWFfloatpage : public TWFmodal {
 public:
  explicit TWFfloatpage(TWFpage& page);

  void OnButtonDown(int kind, int x, int y) override;
  void OnCommand(const TWFcommand& command) override;

 protected:
  void OnRefreshTimer() override;

 private:
  TWFguestPage page_;
  int x_ = 0, y_ = 0, width_ = 0, height_ = 0;  ///< pixels
};
