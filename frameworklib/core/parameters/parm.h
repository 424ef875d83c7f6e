#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "frameworklib/core/exchange/subscribers.h"
#include "frameworklib/core/parameters/parm_format.h"
#include "platform/number.h"
#include "platform/threads/shared.h"

class TWFpage;
class TWFparmStore;
struct TWFparmGroup;

/// The texts that a parameter offers to choose from; null for a parameter without choices. The parameter's
/// value is the index of the chosen text.
using TWFchoices = std::shared_ptr<const std::vector<std::string>>;

/// The variable of the program that a parameter keeps equal to its value. For a number the variable's type is
/// also the parameter's type. So a number without a variable names its type by a null pointer:
/// `TWFunbound<int>`. The types have the order of `TWFparm::Type`, because a number's index in this list
/// becomes its `Type`.
using TWFbound =
    std::variant<plat::Shared<std::int8_t>*, plat::Shared<std::uint8_t>*, plat::Shared<std::int16_t>*,
                 plat::Shared<std::uint16_t>*, plat::Shared<std::int32_t>*, plat::Shared<std::uint32_t>*,
                 plat::Shared<float>*, plat::Shared<double>*, plat::Guarded<std::string>*>;
template <class T>
inline constexpr plat::Shared<T>* TWFunbound = nullptr;

/// Options of TWFparm::SetText.
struct TWFtextOptions {
  /// True: the peer programs that follow the parameter are told of the new value.
  bool notify = true;
  /// True: a parameter with choices refuses every text that is neither one of them nor a single digit. A
  /// number takes the digit as the index of a choice.
  bool strictChoices = false;
};

/// A typed setting of the program. It is found by its numeric id, which is also the id of the control that
/// shows it, or by its full name "Group.Key". A parameter with a name is stored in the file "Group.par".
///
/// All parameters with names must exist before the first Load, and live to the end of the run: when the first
/// of them is destroyed, saving and finding by name end. Any thread may read and set a parameter. Setting one
/// does not wait for its file.
class TWFparm {
 public:
  /// The types up to `text` have the order of TWFbound, because the index there becomes the type.
  enum Type : std::int8_t {
    int8,
    uint8,
    int16,
    uint16,
    int32,
    uint32,
    real32,
    real64,
    text,  ///< this type and all after it hold texts
    address,
    timeOfDay,
    date
  };
  /// What a text of the value is for.
  enum Form {
    forDisplay,  ///< the value as the operator sees it
    forFile      ///< the value as files hold it; in an open edit that is the value from before the edit
  };

  /// Makes an empty text without id and name, which cannot be found. One of the Init operations can make
  /// another parameter of it.
  TWFparm() = default;
  /// Makes a number. With `choices`, its value is the index of one of them. Equal `min` and `max` mean that
  /// the number has no limits. TWFparmFormat says what `format` may be.
  TWFparm(std::string_view name, double min, double defaultValue, double max, TWFbound bound, int id,
          std::string_view format, TWFchoices choices = nullptr);
  /// Makes a text of at most 63 bytes. The format "%N" makes it a network address, "%T" a time of day and
  /// "%D" a date. The characters of `excluded` cannot be typed, and SetText takes them out of any text that
  /// is not one of the choices.
  TWFparm(std::string_view name, std::string_view defaultText, plat::Guarded<std::string>* bound, int id,
          std::string_view format = "%s", std::string_view excluded = {}, TWFchoices choices = nullptr);
  /// Copies the value and the settings, and binds the copy to the same variable. The copy cannot be found by
  /// id or name, and no peer follows it.
  TWFparm(const TWFparm& other);
  TWFparm& operator=(const TWFparm&) = delete;
  ~TWFparm();

  // These operations make another parameter of this object, as the constructors would. Its subscribers stay.
  // No other thread may use the object meanwhile. The operations throw std::logic_error for an id that is out
  // of range and, after the first Load, for an object that has a name or would get one.
  void Init(std::string_view name, double min, double defaultValue, double max, TWFbound bound, int id,
            std::string_view format, TWFchoices choices = nullptr);
  void InitText(std::string_view name, std::string_view defaultText, plat::Guarded<std::string>* bound,
                int id, std::string_view format = "%s", std::string_view excluded = {},
                TWFchoices choices = nullptr);
  // These three operations make numbers without a bound variable.
  void InitInt(std::string_view name, int min, int defaultValue, int max, std::string_view format, int id);
  void InitDouble(std::string_view name, double min, double defaultValue, double max, std::string_view format,
                  int id);
  void InitChoices(std::string_view name, TWFchoices choices, int id);

  /// The parameter that every look-up returns when it finds none. It is an empty text, and setting it does
  /// nothing.
  static TWFparm& Null;
  [[nodiscard]] static TWFparm& GetById(int id);
  /// Returns the parameter with that id. Throws std::logic_error for an id that no parameter has.
  [[nodiscard]] static TWFparm& GetByIdChecked(int id);
  // Both functions find a parameter by its full name. Before the first Load they return Null for every name.
  [[nodiscard]] static TWFparm& GetByName(std::string_view name) { return FindByName(name); }
  [[nodiscard]] static TWFparm& FindByName(std::string_view name);
  /// Returns every parameter that can be found: first those with an id, in the order of their ids, then those
  /// that have only a name, in the order in which they were made.
  [[nodiscard]] static std::vector<TWFparm*> All();

  /// Returns false only for Null.
  [[nodiscard]] bool IsValid() const;
  [[nodiscard]] bool IsText() const;
  [[nodiscard]] Type type() const;
  [[nodiscard]] int id() const;
  [[nodiscard]] std::string name() const;

  // These three functions return the value that counts, without the offset (see SetOffset). While an edit is
  // open, that is the value from before the edit. The machine reads its settings with these functions, which
  // take no lock.
  [[nodiscard]] int GetInt() const;
  [[nodiscard]] double GetDouble() const { return editing_ ? saved_.load() : value_.load(); }
  [[nodiscard]] bool IsOn() const { return GetDouble() != 0; }

  // These functions read the raw value, without the offset. While an edit is open, the raw value is what the
  // operator has typed so far, even if it is not allowed.
  [[nodiscard]] int GetRawInt() const;
  [[nodiscard]] double GetRawDouble() const { return value_; }
  /// Returns the text of a text parameter, or the chosen text of a number with choices. Empty for any other
  /// number.
  [[nodiscard]] std::string GetText() const;
  /// Returns true when the value as a number is not 0. An address and a text without choices always count as
  /// 0, so IsZero is the question for them.
  [[nodiscard]] bool IsNonZero() const;
  /// Returns true for the number 0 and for an empty text.
  [[nodiscard]] bool IsZero() const;
  bool operator!() const { return IsZero(); }

  // These functions set a number without testing its limits. With `notify`, the peers that follow the
  // parameter are told. A text parameter takes the number as the index of a choice, or as the seconds of its
  // time or date.
  void SetInt(int value);
  bool SetValue(int value, bool notify);
  /// Returns false, and changes nothing, for a number that is not finite and for one that stands for no text
  /// of a text parameter.
  bool SetDouble(double value, bool notify);
  /// Copies the raw value of `other`. Unlike SetDouble, this neither writes the bound variable nor tells the
  /// files or a peer.
  void AssignValue(const TWFparm& other);
  [[nodiscard]] bool DiffersFrom(const TWFparm& other) const;
  void ResetToDefault();

  // Text in and out.
  /// Sets the value from a text, by the rules of the parameter's type, and returns false for a text that
  /// breaks them. Such a text changes nothing, except in an open edit, which shows what was typed so far. An
  /// empty text clears a date or time.
  bool SetText(std::string_view text, TWFtextOptions options = {});
  /// Does the same as SetText with its default options.
  bool SetFromText(std::string_view text);
  /// Sets the value from a text, and tells no peer. In an open edit, CancelEdit then goes back to the new
  /// value, and GetDouble already returns it. But the bound variable gets the value only at EndEdit.
  void SetSavedText(std::string_view text);
  /// Returns the value as text, with the offset. When the program has written another value into the bound
  /// variable, this is already that value, even if LoadBound has not taken it over yet.
  [[nodiscard]] std::string Format(Form form) const;
  /// Returns any number, such as a limit, in the form in which this parameter shows its value. No offset is
  /// added.
  [[nodiscard]] std::string FormatNumber(double number) const;
  /// Returns true when the keyboard must refuse the character.
  [[nodiscard]] bool RejectsChar(wchar_t c) const;
  /// Returns true when the value or the choices have changed since the last call of this function. Also true
  /// at the first call, and always false while an edit is open.
  [[nodiscard]] bool PollChange();
  /// Returns true when the choices have been replaced since PollChange last looked at them.
  [[nodiscard]] bool ChoicesChanged() const;
  /// Returns a JSON object that holds the value, the type, the limits, the default and the choices.
  [[nodiscard]] std::string ToJson() const;
  /// Returns the same as a member of a larger JSON object, `"key":{...}`, in one line and with the numeric
  /// id. A real value has as many decimals there as on display.
  [[nodiscard]] std::string ToJsonValue(std::string_view key) const;

  // What the parameter may hold, and how it is shown.

  // The limits apply to the value without the offset. Equal limits mean that there are none.
  [[nodiscard]] double min() const;
  [[nodiscard]] double max() const;
  /// Returns how many bytes an operator may type.
  [[nodiscard]] int maxLength() const;
  /// Returns true when only digits, signs and points can be typed.
  [[nodiscard]] bool digitsOnly() const;
  [[nodiscard]] TWFchoices choices() const;
  [[nodiscard]] int ChoiceCount() const;
  void SetChoices(TWFchoices choices);
  void SetLimits(double min, double max);
  /// Lets the parameter take any value of its type from its file. This is for a parameter into which the
  /// program writes what it has measured: its limits then bind only the operator. Any other parameter takes
  /// from its file only a value within its limits, its default or one of its choices.
  void AllowAnyStoredValue();
  /// Sets what is added to the number wherever it is shown or stored, and subtracted from a number that is
  /// typed or loaded. The bound variable is without the offset.
  void SetOffset(double offset);
  /// Returns true when the new default differs from the old one.
  bool SetDefault(double value);

  // Both functions set the page that helps to edit this parameter. The keyboard shows the page beside its
  // keys. SetPage takes the name of a registered page, and changes nothing when no page has that name.
  void SetPage(std::string_view name);
  void SetHelpPage(TWFpage* page);
  [[nodiscard]] TWFpage* page() const;

  // An edit by the operator. Until EndEdit nothing of what he types reaches the bound variable, the files or
  // a peer.

  /// Opens the edit, and returns the text that the operator goes on typing from. Only a plain text gives one,
  /// because the operator types a number, address, time or date anew.
  std::string BeginEdit();
  /// Makes the typed value count. This does not test the value, so the caller must know that SetText has
  /// accepted it.
  void EndEdit();
  /// Goes back to the value from before the edit. Does nothing when no edit is open.
  void CancelEdit();
  [[nodiscard]] bool IsEditing() const;

  // The bound variable, which the program's code may also write directly.

  /// Returns true when the variable holds another value than the parameter. Always false while an edit is
  /// open.
  [[nodiscard]] bool BoundDiffers() const;
  /// Writes the parameter's value into the variable, unless an edit is open.
  void StoreBound();
  /// Makes the parameter take over what the program has written into the variable. The saver thread does so
  /// every ten seconds for all parameters with names, and tells the files and the peers of each change.
  void LoadBound();

  // The files.

  /// Reads the file of every group. Returns false when a file is missing or cannot be used. After the first
  /// call no parameter with a name can be made any more. That call also starts the thread that saves each
  /// change a second after it was made.
  static bool Load();
  /// Returns true once the first Load has begun.
  [[nodiscard]] static bool IsLoaded();
  /// Writes the files of all groups that have changed. Returns false when a file cannot be written. With
  /// `checkBound`, the parameters first take over what the program has written into their bound variables.
  static bool SaveAll(bool checkBound);
  /// Returns true when a parameter file with that content holds at least one parameter of this program.
  /// Before the first Load the names cannot be looked up, so every content counts as such a file.
  [[nodiscard]] static bool IsParameterFile(std::string_view content);
  /// Returns the stored text of one parameter straight from its file, for use before the parameters are
  /// loaded. None when the file does not hold it.
  [[nodiscard]] static std::optional<std::string> ReadFromFile(std::string_view name);

  // The exchange with other programs.

  /// The peer programs that follow this parameter.
  TWFsubscriberList subscribers;
  /// The name under which peers find this parameter.
  plat::Guarded<std::string> exportName;
  /// True: a peer that follows this parameter may also set it.
  plat::Shared<bool> exportWritable = false;

  /// What a peer has to know of a parameter to show it as this program does.
  struct Description {
    Type type = text;
    std::string format;
    double min = 0, defaultValue = 0, max = 0, value = 0;  ///< all without the offset
    std::string defaultText;
    std::string displayText;  ///< the value as the operator sees it, with the offset
    std::string excluded;     ///< the characters that cannot be typed
    std::vector<std::string> choices;
  };
  [[nodiscard]] Description Describe() const;
  /// Makes this parameter the local image of a peer's parameter. Returns false when the description or its
  /// value is refused. A parameter with a name or a bound variable is a setting of this program, so it
  /// refuses every description.
  bool ApplyDescription(const Description& description);

  // These functions let code compare the raw value and calculate with it. EqualsInt and ExceedsInt take only
  // its whole part, and TimesInt cuts the decimals off the product.
  [[nodiscard]] bool EqualsInt(int a) const { return GetRawInt() == a; }
  [[nodiscard]] bool DiffersFromInt(int a) const { return GetRawDouble() != a; }
  [[nodiscard]] bool ExceedsInt(int a) const { return a < GetRawInt(); }
  [[nodiscard]] int TimesInt(int a) const;
  [[nodiscard]] double TimesDouble(double x) const { return GetRawDouble() * x; }
  [[nodiscard]] bool AndBool(bool flag) const { return flag && IsNonZero(); }

 private:
  friend class TWFparmStore;

  /// All that cannot be read in one atomic step, under one small lock.
  struct Details {
    /// Only the text types use these. `savedText` is the text from before the open edit.
    std::string text, savedText, defaultText;
    TWFparmFormat format;
    std::string excluded;  ///< the characters that a plain text must not contain
    TWFchoices choices;
    TWFpage* page = nullptr;  ///< the page beside the keyboard
    // What PollChange found at its last call.
    std::optional<std::string> polledText;
    TWFchoices polledChoices;
  };
  /// What a text says by the rules of the type: a value if the parameter is a number, else a text.
  struct Reading {
    bool accepted = false;
    double value = 0;
    std::string text;
    std::int8_t sign = 0;  ///< see sign_
  };
  /// Where a text comes from: a parameter file, or anywhere else, such as the keyboard or a peer.
  enum class Source { typed, file };

  /// Takes the parameter out of the registry and gives it a new name, id and variable. It then has no value
  /// yet.
  void Renew(std::string_view name, TWFbound bound, int id);
  // Both functions set the type, the format and the default, which also becomes the value.
  void SetUpNumber(Type type, double min, double defaultValue, double max, std::string_view format,
                   TWFchoices choices);
  void SetUpText(std::string_view defaultText, std::string_view format, std::string_view excluded,
                 TWFchoices choices);
  /// Enters the parameter into the registry, so that it can be found. A parameter without id and name stays
  /// out, such as a password that is being typed.
  void Register();

  // Both functions store a new value and, unless an edit is open, also write the bound variable. They tell
  // nobody: that is the work of Changed.
  void PutNumber(double value, std::int8_t sign = 0);
  void PutText(std::string text);
  /// Counts a change, so that the saver thread writes the parameter's file. With `notify`, also tells the
  /// peers that follow the parameter. Does nothing while an edit is open.
  void Changed(bool notify);

  [[nodiscard]] bool IsBound() const;
  /// Writes the value, or for a text parameter the text, into the bound variable. Returns the value that the
  /// parameter has to take then, because a variable for whole numbers may hold another number than `value`.
  double WriteBound(double value, const std::string& text);
  // Both functions return what the program has written directly into the bound variable. None when the
  // variable holds `seen`, which is the parameter's own value as the caller has read it before. None also
  // while an edit is open.
  [[nodiscard]] std::optional<double> BoundNumberOtherThan(double seen) const;
  [[nodiscard]] std::optional<std::string> BoundTextOtherThan(const std::string& seen) const;
  /// Returns true when the bound variable can hold the number, and when there is no variable.
  [[nodiscard]] bool FitsBound(double value) const;
  /// Takes over what the program has written into the bound variable, and tells the files and the peers of
  /// it.
  void TellBoundChange();

  /// Returns the text as a parameter may hold it: at most 63 bytes, and without line breaks. In the
  /// parameter's file, the rest of the text would otherwise be read as a line of its own.
  [[nodiscard]] static std::string CleanText(std::string_view text);
  /// Sets the value from a text without telling anybody. Returns false when the text is refused.
  bool Read(std::string_view text, bool strictChoices, Source source);
  /// Works out what a text says for a number, and changes nothing.
  [[nodiscard]] Reading ReadNumber(std::string_view text, bool strictChoices, Source source,
                                   const Details& details) const;
  /// Returns true when a number that comes from `source` is allowed for this parameter.
  [[nodiscard]] bool Accepts(double value, Source source, const TWFchoices& choices) const;
  /// Works out what a text says for a text parameter, and changes nothing.
  [[nodiscard]] Reading ReadText(std::string_view text, bool strictChoices, Source source,
                                 const Details& details) const;
  /// Returns the number that a text parameter's text stands for: the index of its choice, or the seconds of
  /// its time or date. -1 for a text that is none of the choices, and 0 for a text without a number.
  [[nodiscard]] double ValueOfText(const std::string& text, const TWFchoices& choices) const;
  /// Returns the text that stands for the number, the reverse of ValueOfText. None when there is no such
  /// text.
  [[nodiscard]] std::optional<std::string> TextOfValue(double value) const;
  /// Returns the choice with the index `value`, or null when there is none.
  [[nodiscard]] static const std::string* ChoiceAt(const TWFchoices& choices, double value);
  // FormatText does the work of Format for a text parameter, and FormatValue for a number.
  [[nodiscard]] std::string FormatText(Form form) const;
  [[nodiscard]] std::string FormatValue(Form form) const;
  /// Returns the characters that cannot be typed for the parameter's type and limits.
  [[nodiscard]] std::string Excluded(const Details& details) const;
  /// Returns the members that ToJson and ToJsonValue share. `ownDecimals`: a real value has the decimals of
  /// the parameter's format, otherwise six.
  [[nodiscard]] std::vector<std::string> JsonItems(bool ownDecimals) const;

  bool registered_ = false;         ///< the registry can find this parameter
  plat::Shared<Type> type_ = text;  ///< changes only with an Init operation or a peer's description
  std::atomic<bool> editing_ = false;
  plat::Shared<std::int8_t> sign_ = 0;         ///< -1 or 1 while a lone sign is all that was typed
  plat::Shared<bool> boundChanged_ = false;    ///< LoadBound took over a change that nobody was told of yet
  plat::Shared<bool> anyStoredValue_ = false;  ///< see AllowAnyStoredValue
  int id_ = 0;                                 ///< 0: none
  std::string name_;
  TWFbound bound_;
  // A new value is written into the bound variable first and into `value_` second. Both are read in the
  // opposite order, so whoever sees the new value also sees the new content of the variable. Otherwise he
  // would take the variable's old content for a change made by the program.
  std::atomic<double> value_ = 0;
  // `saved_` is the value from before the open edit.
  plat::Shared<double> min_ = 0, max_ = 0, default_ = 0, offset_ = 0, saved_ = 0;
  plat::Guarded<Details> details_;
  std::atomic<TWFparmGroup*> group_ = nullptr;  ///< null: the parameter is in no file
};

// These functions compare the raw value of a parameter or calculate with it, like the members EqualsInt to
// AndBool. The functions with an int take only the whole part of the value, except TWFparm_IntTimes, which
// cuts the decimals off the product.
[[nodiscard]] inline bool TWFparm_IntBelow(int a, const TWFparm& p) {
  return a < p.GetRawInt();
}
[[nodiscard]] inline bool TWFparm_IntAbove(int a, const TWFparm& p) {
  return a > p.GetRawInt();
}
[[nodiscard]] inline bool TWFparm_IntDiffers(int a, const TWFparm& p) {
  return a != p.GetRawInt();
}
[[nodiscard]] inline int TWFparm_IntTimes(int a, const TWFparm& p) {
  return p.TimesInt(a);
}
[[nodiscard]] inline double TWFparm_DoubleTimes(double x, const TWFparm& p) {
  return p.TimesDouble(x);
}
[[nodiscard]] inline int TWFparm_IntPlus(int a, const TWFparm& p) {
  return plat::clamp_to_integer<int>(static_cast<double>(a) + p.GetRawInt());
}
[[nodiscard]] inline bool TWFparm_AndBool(const TWFparm& p, bool flag) {
  return p.AndBool(flag);
}
[[nodiscard]] inline bool TWFparm_BoolAnd(bool flag, const TWFparm& p) {
  return p.AndBool(flag);
}
