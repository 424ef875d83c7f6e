#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"
#include "frameworklib/ui/monitors/io_view.h"

/// The process data of one driver, field by field; what changes lights up. A click with the control key
/// forces a field or releases it, a plain one changes a forced field. It keeps to the driver of that name
/// when the machine is built anew.
class TWFdrvMonitor final : public HUDwnd {
 public:
  /// Closes it when it is open. A driver without named I/O gets no window.
  void Open(int x, int y, const std::shared_ptr<TWFdrv>& driver);

 private:
  struct Fade {
    std::int64_t value = 0;
    int level = 200;  ///< of grey
  };

  [[nodiscard]] std::shared_ptr<TWFdrv> FindDriver() const;
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  static void DrawIo(TWFdc& dc, const TWFioCell& cell, int x, int row);
  [[nodiscard]] TWFcolour FadedColour(const TWFioCell& cell, int column, int row);
  void OnClick(bool withControlKey, TWFpoint point) override;
  void AskForValue(const TWFioCell& cell, int column, int row);
  void OnTitleButton(int index) override;
  void DumpDictionaries(TWFdrv& driver);

  std::weak_ptr<TWFdrv> driver_;
  std::string name_;
  std::vector<TWFioGroup> columns_;
  std::map<std::pair<int, int>, Fade> fades_;  ///< by column and row
  bool isDumping_ = false;
};
