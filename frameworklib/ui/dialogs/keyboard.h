#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/ui/panel/guest_page.h"
#include "frameworklib/ui/window/modal.h"

class TWFparm;

/// The on-screen keyboard, on which the operator types a new value for a parameter. The parameter reads the
/// text after every key. The key Enter works only once a valid value has been typed or chosen. For a number
/// the keyboard is a small keypad, and for a text it has letters in a lower and an upper layer. A
/// parameter can name a page that helps to choose the value, such as a page that knows where an axis stands.
/// The keyboard shows that page beside its keys.
///
/// The result of the window is 1 when the operator has accepted the value with Enter, and 0 when he has
/// cancelled the edit. It is `unanswered` when the program's end has closed the keyboard. GUI thread.
class TWFkeyboard : public TWFmodal {
 public:
  /// Draws the keyboard with `title` above the value, and opens the edit of the parameter. With `password`
  /// the keyboard shows dots in place of the typed characters. If the parameter names a page that helps to
  /// choose the value, the keyboard shows this page too.
  TWFkeyboard(std::string_view title, TWFparm& parameter, bool password);
  ~TWFkeyboard() override;

  void OnButtonDown(int kind, int x, int y) override;
  void OnButtonUp(bool notOnWidget, int x, int y) override;
  /// Does what the pressed key says. The id of the command is that of the key.
  void OnCommand(const TWFcommand& command) override;

  // The page beside the keys calls these two functions, through TWFwndApi.
  [[nodiscard]] bool IsValueValid() const override { return valid_; }
  void SetParmValue(int value) override;

  /// Shows the value as it is typed so far, and refreshes the page beside the keys.
  void DrawValue();

 protected:
  /// Types what the operator presses on a real keyboard.
  void keyPressEvent(QKeyEvent* event) override;
  void OnRefreshTimer() override;

 private:
  // Building the window.

  /// Returns true when the keyboard is a sheet in the middle of a wide panel. On a small panel it takes the
  /// whole panel.
  [[nodiscard]] bool IsSheet() const;
  /// Works out the size of the keyboard and of its keys, and where the keyboard stands: as a sheet in the
  /// middle of a wide panel, or over the whole of a small one.
  void Place();
  /// Draws what lies behind the keys: a framed sheet, or a background for the whole panel.
  void DrawGround();
  /// Creates a widget for each key of both layers. At first the keyboard shows the lower layer.
  void CreateKeys();

  // Typing.

  /// Adds the character to the end of the text. Does nothing when the character is not allowed at this
  /// place, or when the text is as long as it may be.
  void Type(wchar_t character);
  void EraseLast();
  void Clear();
  /// Lets the parameter read the typed text, and shows the result.
  void ReadText();
  /// Shows a value that was chosen and not typed, such as the parameter's default.
  void ShowTakenValue();
  /// Gives the parameter the typed or chosen value for good, logs the change unless `change_` is empty, and
  /// closes the keyboard. Does nothing while the value is not valid.
  void Accept();
  /// Gives the parameter its old value back and closes the keyboard.
  void Cancel();
  /// Shows the lower or the upper layer of the keys, as Shift and Caps lock say.
  void ShowLayer();

  /// Draws the field with the value. The limits of a number stand beside it, if it has any. A password is
  /// shown as dots.
  void DrawField();
  /// These two return the place of the field with the value, and that of the icon in the field. A touch of
  /// the icon clears a text.
  [[nodiscard]] TWFrect Field() const;
  [[nodiscard]] TWFrect ClearIcon() const;

  TWFparm& parameter_;
  const bool password_;
  const bool isNumber_;               ///< true for all parameters that are typed with digits, such as dates
  std::optional<TWFguestPage> page_;  ///< the page beside the keys
  /// The beginning of the log's line about a change: the parameter's name and old value. Empty when the
  /// change is not to be logged.
  std::string change_;
  std::string text_;    ///< the text typed so far
  bool valid_ = false;  ///< true when a value has been typed or chosen, and it is valid
  bool shift_ = false, capsLock_ = false;
  bool shiftUsed_ = false;  ///< true when a character has been typed since Shift was pressed

  int x_ = 0, y_ = 0, width_ = 0, height_ = 0;  ///< the keyboard's place on the panel, in pixels
  TWFsize cell_;  ///< the size of a key on the keypad, and the height of all keys, in pixels
};
