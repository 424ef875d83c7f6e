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
  /// for a driver without a device. For a driver without a table that names its process data no window opens.
  void Open(int x, int y, const std::shared_ptr<TWFdrv>& driver);

 private:
  /// How brightly a field is shown. The field lights up when its value changes, and then fades a little at
  /// each refresh. When the window opens, all fields with another value than 0 light up once.
  struct Fade {
    std::int64_t value = 0;  ///< the value at the last refresh
    /// The grey level of the text. A change sets the level to 255, which is white, and then the level falls
    /// to 199. A field that has not changed yet begins near that lowest level.
    int level = 200;
  };

  /// Returns the driver to show. That is the driver shown so far, or after a restart of the machine the new
  /// driver of the same name.
  [[nodiscard]] std::shared_ptr<TWFdrv> FindDriver() const;
  /// Reads the driver's present data at each refresh, and fits the size of the window to them. Leaves out
  /// what goes beyond the greatest number of columns and rows.
  void Update() override;
  void DrawFrame(TWFdc& dc) override;
  void DrawValues(TWFdc& dc) override;
  /// Draws one row of a column that begins at `x`.
  static void DrawIo(TWFdc& dc, const TWFioCell& cell, int x, int row);
  /// Returns the colour in which a field is drawn at this refresh, and makes the field a little darker for
  /// the next one. A field is white when its value has just changed, and then fades to a light grey. A forced
  /// field is nearly black.
  [[nodiscard]] TWFcolour FadedColour(const TWFioCell& cell, int column, int row);
  /// Answers a click on a field. With the control key the click forces the field, or releases it. A plain
  /// click changes only a forced field: a single bit is inverted, and for any other field the engineer is
  /// asked for the value.
  void OnClick(bool withControlKey, TWFpoint point) override;
  /// Opens a box over the field, in which the engineer types the field's new value.
  void AskForValue(const TWFioCell& cell, int column, int row);
  void OnTitleButton(int index) override;
  /// Reads the objects of the device for which the driver has names (see TWFdrv::AddSdoTable), and writes
  /// them into files. The button "DICT" is lit meanwhile.
  void DumpDictionaries(TWFdrv& driver);

  std::weak_ptr<TWFdrv> driver_;
  std::string name_;                           ///< the driver's name
  std::vector<TWFioGroup> columns_;            ///< what the window shows, as it was at the last refresh
  std::map<std::pair<int, int>, Fade> fades_;  ///< the brightness of each field, by column and row
  bool isDumping_ = false;                     ///< true while DumpDictionaries is under way
};
