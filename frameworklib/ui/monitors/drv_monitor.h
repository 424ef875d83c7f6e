#pragma once

#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "frameworklib/ui/monitors/hud_wnd.h"
#include "frameworklib/ui/monitors/io_view.h"

/// Shows the process data of one driver, field by field. A field whose value changes lights up. A service
/// engineer can also force a field, which means that the field keeps a value of his choice, whatever the
/// device or the driver says. A click with the control key forces a field or releases it, and a plain click
/// changes the value of a forced field. After a restart of the machine the window shows the new driver of the
/// same name.
class TWFdrvMonitor final : public HUDwnd {
 public:
  /// Opens the window with its corner at this place of the screen, or closes it when it is open. Does nothing
  /// for a driver without a device, or without a table that names its process data.
  void Open(int x, int y, const std::shared_ptr<TWFdrv>& driver);

 private:
  /// How brightly a field is shown. It lights up when its value changes, and then fades a little at each
  /// refresh. A new window begins with fields that are nearly at rest.
  struct Fade {
    std::int64_t value = 0;  ///< the value at the last refresh
    int level = 200;         ///< the grey level of the text: 255 is white
  };

  /// Returns the driver to show. That is the one shown so far, or after a restart of the machine the new one
  /// of the same name.
  [[nodiscard]] std::shared_ptr<TWFdrv> FindDriver() const;
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  /// Draws one row of a column that begins at `x`.
  static void DrawIo(TWFdc& dc, const TWFioCell& cell, int x, int row);
  /// Returns the colour in which a field is drawn now, and lets the field fade.
  [[nodiscard]] TWFcolour FadedColour(const TWFioCell& cell, int column, int row);
  void OnClick(bool withControlKey, TWFpoint point) override;
  /// Opens a box over the field, in which the engineer types the field's new value.
  void AskForValue(const TWFioCell& cell, int column, int row);
  void OnTitleButton(int index) override;
  /// Writes the named objects of the driver's device into files. The button "DICT" is lit meanwhile.
  void DumpDictionaries(TWFdrv& driver);

  std::weak_ptr<TWFdrv> driver_;
  std::string name_;                           ///< the driver's
  std::vector<TWFioGroup> columns_;            ///< what the window shows, as it was at the last refresh
  std::map<std::pair<int, int>, Fade> fades_;  ///< by column and row
  bool isDumping_ = false;                     ///< DumpDictionaries is under way
};
