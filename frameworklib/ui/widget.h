#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "frameworklib/core/subscribers.h"
#include "frameworklib/ui/dc.h"
#include "frameworklib/ui/style.h"

class TWFpage;
class TWFparm;
class TWFwnd;

/// A control on the screen: a label, button, field, scroll bar or lamp. Its id is at once its place among the
/// panel's widgets, the command that it sends, and the parameter that it shows and edits.
///
/// Every operation redraws the widget where that changes what it shows, under its window's drawing lock, so
/// that commands on other threads may call them too. A widget with id 0 answers to nothing.
class TWFwidget {
 public:
  TWFwidget() = default;
  TWFwidget(const TWFwidget&) = delete;
  TWFwidget& operator=(const TWFwidget&) = delete;

  // Called by the window that shows it.
  void Create(TWFwnd& window, double x, double y, double width, double height, std::string_view caption,
              std::string_view icon, int id, std::string_view name, std::uint32_t style, TWFparm* parameter);
  /// Without place, caption and icon: for a page that is built but not shown.
  void Attach(TWFwnd& window, int id, std::string_view name, std::uint32_t style, TWFparm* parameter);
  void SyncState();

  // What it shows.
  /// Formats as printf does. A field that is bound to a parameter also writes the parameter; other kinds
  /// translate the text.
  int SetText(const char* format, ...) __attribute__((format(printf, 2, 3)));
  /// The same with a text that is data.
  void SetPlainText(std::string_view text);
  /// Only shows the text: for read-outs whose control has a parameter.
  void ShowText(std::string_view text);
  void SetCaption(std::string_view text, bool force);
  void RefreshValue();
  void Enable(bool enable);
  void Show(bool show);
  void SetState(int state);
  void SetStateEx(int state, int ledColour, bool blink);
  void SetIcon(std::string_view name, bool blink);  ///< empty: none
  void ModifyStyle(std::uint32_t set, std::uint32_t clear);
  void SetTextColor(int red, int green, int blue);
  void SetFillColor(int red, int green, int blue, int alpha);  ///< red below 0: none
  /// Columns for the parts of a caption that '|' separates.
  struct Column {
    int width = 0;      ///< 0: the rest
    int alignment = 0;  ///< 0 left, 1 centre, 2 right
  };
  void SetColumns(std::vector<Column> columns);
  void SetMargins(int x, int y);
  /// Faces of its own: the pictures "NAME_disabled", "NAME_enabled", "NAME_pressed" and "NAME_hilight".
  void LoadStateImages(std::string_view name);

  [[nodiscard]] int State() const;
  [[nodiscard]] bool IsPressed() const;
  [[nodiscard]] bool IsVisible() const;
  [[nodiscard]] bool IsEnabled() const;
  [[nodiscard]] bool IsAccessible() const;  ///< to the operator who is logged in
  [[nodiscard]] std::string GetCaption() const;
  [[nodiscard]] std::string GetRawCaption() const;
  [[nodiscard]] std::string GetValueText() const;
  [[nodiscard]] std::string GetIconName() const;

  // Input, from its window. GUI thread.
  void OnPress(int x, int y);
  void OnMouseMove(int x, int y);
  void OnRelease(bool remote);
  void OnRepeat() { Activate(false); }
  void Activate(bool remote);

  void Draw();

  // Set by the window that lists it, and by pages for scroll bars.
  int id = 0;
  std::uint32_t style = 0;
  std::string name;
  int x = 0, y = 0, width = 0, height = 0;  ///< pixels
  int scrollPosition = 0, rowsVisible = 0, pageStep = 0, rowsTotal = 0;
  TWFwnd* window = nullptr;
  TWFparm* parameter = nullptr;
  TWFpage* ownerPage = nullptr;  ///< the page that declared it
  TWFwidget* linked = nullptr;
  bool listed = false;
  bool blinkOff = false;
  int busyLook = 0;  ///< 0 none, 1 pressed, 2 highlight
  TWFsubscriberList subscribers;

 private:
  void DrawCaption(TWFdc& dc, int x, int y, int look);
  // The owner of this class completes the private part.
};
