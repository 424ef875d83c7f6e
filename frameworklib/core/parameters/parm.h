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

/// The variable of the program that a parameter keeps equal to its value. For a number, the variable's type
/// is also the parameter's type. The types stand here in the order of `TWFparm::Type`, because a type's index
/// in this list becomes the parameter's `Type`.
using TWFbound =
    std::variant<plat::Shared<std::int8_t>*, plat::Shared<std::uint8_t>*, plat::Shared<std::int16_t>*,
                 plat::Shared<std::uint16_t>*, plat::Shared<std::int32_t>*, plat::Shared<std::uint32_t>*,
                 plat::Shared<float>*, plat::Shared<double>*, plat::Guarded<std::string>*>;
/// The null pointer that a number without a variable gets as its TWFbound. `T` only tells the number's type.
template <class T>
inline constexpr plat::Shared<T>* TWFunbound = nullptr;

/// Options of TWFparm::SetText.
struct TWFtextOptions {
  /// True: the peer programs that follow the parameter are told of the new value.
  bool notify = true;
  /// True: a parameter with choices refuses every text that is neither one of them nor a single digit. If
  /// the parameter is a number, the digit stands for the index of a choice. In a text parameter the digit
  /// becomes the text itself.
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
  /// The types up to `text` have the order of TWFbound, because the index of a variable's type in that list
  /// becomes the parameter's type.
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
  /// The two forms in which Format returns the value.
  enum Form {
    forDisplay,  ///< the value as the operator sees it
    forFile      ///< the value as files hold it; in an open edit that is the value from before the edit
  };

  /// Makes a parameter that holds an empty text. It has neither id nor name, so no look-up finds it. An Init
  /// operation can turn it into another parameter later.
  TWFparm() = default;
  /// Makes a parameter that holds a number. With `choices`, the number is the index of one of them. Equal
  /// `min` and `max` mean that the number has no limits. TWFparmFormat says what `format` may be.
  TWFparm(std::string_view name, double min, double defaultValue, double max, TWFbound bound, int id,
          std::string_view format, TWFchoices choices = nullptr);
  /// Makes a parameter that holds a text of at most 63 bytes. The format "%N" makes it a network address,
  /// "%T" a time of day and "%D" a date. In a text with another format, the characters of `excluded` cannot
  /// be typed, and SetText leaves them out unless the text is one of the choices.
  TWFparm(std::string_view name, std::string_view defaultText, plat::Guarded<std::string>* bound, int id,
          std::string_view format = "%s", std::string_view excluded = {}, TWFchoices choices = nullptr);
  /// Copies the value and the settings, and binds the copy to the same variable. The copy cannot be found by
  /// id or name, and no peer follows it.
  TWFparm(const TWFparm& other);
  TWFparm& operator=(const TWFparm&) = delete;
  ~TWFparm();

  // These operations turn this object into another parameter, which is then as a constructor would have made
  // it. But the peers that follow the object stay subscribed. No other thread may use the object meanwhile.
  // The operations throw std::logic_error for an id that is out of range. After the first Load they also
  // throw when the object has a name or would get one. They do nothing to the object Null.
  void Init(std::string_view name, double min, double defaultValue, double max, TWFbound bound, int id,
            std::string_view format, TWFchoices choices = nullptr);
  void InitText(std::string_view name, std::string_view defaultText, plat::Guarded<std::string>* bound,
                int id, std::string_view format = "%s", std::string_view excluded = {},
                TWFchoices choices = nullptr);
  // These three operations make numbers without a bound variable. Nothing in the program calls them.
  void InitInt(std::string_view name, int min, int defaultValue, int max, std::string_view format, int id);
  void InitDouble(std::string_view name, double min, double defaultValue, double max, std::string_view format,
                  int id);
  void InitChoices(std::string_view name, TWFchoices choices, int id);

  /// The parameter that GetById, GetByName and FindByName return when they find none. It holds an empty text,
  /// and setting it does nothing.
  static TWFparm& Null;
  [[nodiscard]] static TWFparm& GetById(int id);
  /// Returns the parameter with that id, as GetById does, but throws std::logic_error for an id that no
  /// parameter has.
  [[nodiscard]] static TWFparm& GetByIdChecked(int id);
  // Both functions do the same: they return the parameter with that full name, or Null when there is none.
  // Before the first Load they return Null for every name. The program itself calls only FindByName.
  [[nodiscard]] static TWFparm& GetByName(std::string_view name) { return FindByName(name); }
  [[nodiscard]] static TWFparm& FindByName(std::string_view name);
  /// Returns every parameter that can be found: first those with an id, in the order of their ids, then those
  /// that have only a name, in the order in which they were made.
  [[nodiscard]] static std::vector<TWFparm*> All();

  /// Returns false only for Null, so a caller learns from it whether a look-up has found a parameter.
  [[nodiscard]] bool IsValid() const;
  [[nodiscard]] bool IsText() const;
  [[nodiscard]] Type type() const;
  [[nodiscard]] int id() const;
  [[nodiscard]] std::string name() const;

  // These three functions return the value that counts, without the offset (see SetOffset). While the
  // operator edits the parameter, that is the value from before the edit. The machine reads its settings with
  // these functions, which take no lock.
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
  /// 0, so ask IsZero whether they are empty.
  [[nodiscard]] bool IsNonZero() const;
  /// Returns true when the parameter is a number and its raw value is 0, or when it is a text and empty.
  [[nodiscard]] bool IsZero() const;
  bool operator!() const { return IsZero(); }

  // Both functions do the same as SetDouble. SetInt passes true for `notify`.
  void SetInt(int value);
  bool SetValue(int value, bool notify);
  /// Sets the value without testing the parameter's limits. With `notify`, also tells the peers that follow
  /// the parameter. In a text parameter, `value` stands for a text: it is the index of a choice, or the
  /// seconds of a time or date. Returns false, and changes nothing, when `value` is not finite or stands for
  /// no text.
  bool SetDouble(double value, bool notify);
  /// Copies only the raw value of `other`, or its text if this parameter holds a text. Unlike SetDouble, this
  /// function does not write the bound variable, does not ask for the change to be saved, and tells no peer.
  /// So a parameter with a bound variable goes back to the variable's value at the next LoadBound.
  void AssignValue(const TWFparm& other);
  /// Returns true when `other` has another raw value, or another text if this parameter holds a text.
  [[nodiscard]] bool DiffersFrom(const TWFparm& other) const;
  /// Sets the value to the default. In an open edit, the default only replaces what the operator has typed.
  void ResetToDefault();

  // The value as a text.

  /// Sets the value from a text, by the rules of the parameter's type, and returns false for a text that
  /// breaks them. Such a text changes nothing, except in an open edit, which shows what was typed so far. An
  /// empty text clears a date or time.
  bool SetText(std::string_view text, TWFtextOptions options = {});
  /// Does the same as SetText with its default options.
  bool SetFromText(std::string_view text);
  /// Does the same as SetText, but tells no peer. In an open edit, the value that the edit then shows also
  /// becomes the value to which CancelEdit goes back, and GetDouble returns it at once. But the bound
  /// variable gets this value only at EndEdit. Nothing in the program calls this function.
  void SetSavedText(std::string_view text);
  /// Returns the value as text, with the offset. When the program has written another value into the bound
  /// variable, this is already that value, even if LoadBound has not taken it over yet.
  [[nodiscard]] std::string Format(Form form) const;
  /// Returns any number, such as a limit, in the form in which this parameter shows its value, also with the
  /// offset. So a limit reads as the operator may type it.
  [[nodiscard]] std::string FormatNumber(double number) const;
  /// Returns true when the keyboard must refuse the character.
  [[nodiscard]] bool RejectsChar(wchar_t c) const;
  /// Returns true when the value or the choices have changed since the last call of this function. Also true
  /// at the first call, and always false while an edit is open. Only one place in the program can poll a
  /// parameter in this way, because every call forgets the change.
  [[nodiscard]] bool PollChange();
  /// Returns true when the choices have been replaced since PollChange last looked at them.
  [[nodiscard]] bool ChoicesChanged() const;
  /// Returns a JSON object that holds the value, the type, the limits, the default and the choices.
  [[nodiscard]] std::string ToJson() const;
  /// Returns the object of ToJson as a member of a larger JSON object, `"key":{...}`, in one line. Unlike in
  /// ToJson, the member "id" holds the numeric id and not the name, and a real value has as many decimals as
  /// on display and not always six. Nothing in the program calls this function.
  [[nodiscard]] std::string ToJsonValue(std::string_view key) const;

  // What the parameter may hold, and how it is shown.

  // The limits apply to the value without the offset. Equal limits mean that there are none.
  [[nodiscard]] double min() const;
  [[nodiscard]] double max() const;
  /// Returns how many bytes an operator may type at most.
  [[nodiscard]] int maxLength() const;
  /// Returns true when only digits, signs and points can be typed.
  [[nodiscard]] bool digitsOnly() const;
  [[nodiscard]] TWFchoices choices() const;
  [[nodiscard]] int ChoiceCount() const;
  /// Replaces the list of choices; null removes it. A number keeps its value, and so gets the choice with the
  /// same index in the new list. A text keeps its wording.
  void SetChoices(TWFchoices choices);
  void SetLimits(double min, double max);
  /// Lets the parameter take any value of its type from its file. This is for a parameter into which the
  /// program writes what it has measured: its limits then apply only to values from elsewhere, such as the
  /// keyboard or a peer. Any other parameter takes from its file only a value within its limits, its default
  /// or one of its choices.
  void AllowAnyStoredValue();
  /// Sets the offset. It is added to the parameter's number wherever that is shown or stored, and subtracted
  /// from a number that is typed or loaded. The bound variable holds the number without the offset.
  void SetOffset(double offset);
  /// Sets the default, but not the value. Returns true when the new default differs from the old one.
  bool SetDefault(double value);

  // Both functions set the page that helps to edit this parameter. The keyboard shows the page beside its
  // keys. SetPage takes the name of a registered page, and changes nothing when no page has that name.
  void SetPage(std::string_view name);
  void SetHelpPage(TWFpage* page);
  [[nodiscard]] TWFpage* page() const;

  // An edit by the operator. Until EndEdit, what he types is neither written into the bound variable nor
  // saved, and does not count as a change of which peers are told.

  /// Opens an edit, and returns the text to which the operator's typing is added. That is the present text of
  /// a plain text parameter. For any other type it is empty, because the operator types a number, address,
  /// time or date anew.
  std::string BeginEdit();
  /// Closes the edit, and makes the typed value count. This function does not test the value, so the caller
  /// must know that SetText has accepted it.
  void EndEdit();
  /// Goes back to the value from before the edit. Does nothing when no edit is open.
  void CancelEdit();
  [[nodiscard]] bool IsEditing() const;

  // The bound variable, which the program's code may also write directly.

  /// Returns true when the variable holds another value than the parameter. Always false while an edit is
  /// open. Nothing in the program calls this function.
  [[nodiscard]] bool BoundDiffers() const;
  /// Writes the parameter's value into the variable, unless an edit is open. Nothing in the program calls
  /// this function.
  void StoreBound();
  /// Makes the parameter take over what the program has written into the variable. The saver thread does so
  /// every ten seconds for all parameters with names. It then saves each change and tells the peers of it.
  void LoadBound();

  // The parameter files.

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
  /// Returns the description of this parameter. The exchange sends it to a peer that begins to follow the
  /// parameter.
  [[nodiscard]] Description Describe() const;
  /// Makes this parameter the local copy of a peer's parameter, with the same type, limits and value. Returns
  /// false when the description or its value is refused. A parameter with a name or a bound variable is a
  /// setting of this program, so it refuses every description.
  bool ApplyDescription(const Description& description);

  // These functions let code compare the raw value and calculate with it. EqualsInt and ExceedsInt take only
  // its whole part, but DiffersFromInt takes its decimals too: so 3.5 equals 3, and also differs from 3.
  // TimesInt cuts the decimals off the product. Only the functions at the end of this file call some of them,
  // and nothing in the program calls those.
  [[nodiscard]] bool EqualsInt(int a) const { return GetRawInt() == a; }
  [[nodiscard]] bool DiffersFromInt(int a) const { return GetRawDouble() != a; }
  [[nodiscard]] bool ExceedsInt(int a) const { return a < GetRawInt(); }
  [[nodiscard]] int TimesInt(int a) const;
  [[nodiscard]] double TimesDouble(double x) const { return GetRawDouble() * x; }
  [[nodiscard]] bool AndBool(bool flag) const { return flag && IsNonZero(); }

 private:
  friend class TWFparmStore;

  /// The parts of a parameter that can change at any time and cannot be read in one atomic step. `details_`
  /// keeps them under one lock.
  struct Details {
    /// Only the text types use these. `savedText` is the text from before the open edit.
    std::string text, savedText, defaultText;
    TWFparmFormat format;
    std::string excluded;  ///< the characters that a plain text must not contain
    TWFchoices choices;
    TWFpage* page = nullptr;  ///< the page that helps to edit the parameter (see SetPage)
    // What PollChange found at its last call.
    std::optional<std::string> polledText;
    TWFchoices polledChoices;
  };
  /// The result of reading a text by the rules of the parameter's type. A number parameter uses `value` and
  /// `sign`, a text parameter uses `text`. When the text is refused, they hold what an open edit then shows.
  struct Reading {
    bool accepted = false;
    double value = 0;
    std::string text;
    std::int8_t sign = 0;  ///< -1 or 1 for a text with a '-' or '+' but no number yet, else 0
  };
  /// Where a text comes from: a parameter file, or anywhere else, such as the keyboard or a peer.
  enum class Source { typed, file };

  /// Takes the parameter out of the registry, gives it a new name, id and variable, and drops the old
  /// limits, texts and choices. Init and InitText call this first, and then set the new type, limits and
  /// value.
  void Renew(std::string_view name, TWFbound bound, int id);
  /// Makes this parameter a number of that type, with these settings. The default also becomes its value.
  void SetUpNumber(Type type, double min, double defaultValue, double max, std::string_view format,
                   TWFchoices choices);
  /// Makes this parameter a text with these settings. The format decides whether it is a plain text, an
  /// address, a time or a date. The default also becomes its present text.
  void SetUpText(std::string_view defaultText, std::string_view format, std::string_view excluded,
                 TWFchoices choices);
  /// Enters the parameter into the registry, so that it can be found. A parameter without id and name stays
  /// out, such as a password that is being typed.
  void Register();

  /// Stores a new number and, unless an edit is open, also writes it into the bound variable. This neither
  /// asks for the number to be saved nor tells the peers: that is the work of Changed. `sign` is -1 or 1 when
  /// a '-' or '+' is all that the operator has typed so far, else 0.
  void PutNumber(double value, std::int8_t sign = 0);
  /// Stores a new text and, unless an edit is open, also writes it into the bound variable. This neither asks
  /// for the text to be saved nor tells the peers: that is the work of Changed.
  void PutText(std::string text);
  /// Counts a change, so that the saver thread writes the parameter's file. With `notify`, also tells the
  /// peers that follow the parameter. Does nothing while an edit is open, because EndEdit calls this again
  /// when the typed value counts.
  void Changed(bool notify);

  [[nodiscard]] bool IsBound() const;
  /// Writes the value, or for a text parameter the text, into the bound variable. Returns the value that the
  /// parameter itself has to take afterwards: a variable for whole numbers may be unable to hold `value`, and
  /// then holds another number.
  double WriteBound(double value, const std::string& text);
  /// Returns the number that the program has written directly into the bound variable. None when there is no
  /// variable, when it still holds the parameter's own value or holds no finite number, and while an edit is
  /// open. `seen` is the parameter's own value. The caller has to read it before this call. Otherwise, when
  /// another thread is just setting the parameter, the variable's old content could be taken for a change.
  [[nodiscard]] std::optional<double> BoundNumberOtherThan(double seen) const;
  /// Returns the text that the program has written directly into the bound variable. None when there is no
  /// variable or it still holds `seen`, the parameter's own text, and while an edit is open.
  [[nodiscard]] std::optional<std::string> BoundTextOtherThan(const std::string& seen) const;
  /// Returns true when the bound variable can hold the number, and when there is no variable.
  [[nodiscard]] bool FitsBound(double value) const;
  /// Takes over what the program has written into the bound variable. If that has changed the value, now or
  /// in an earlier LoadBound, this function asks for the change to be saved and tells the peers of it. Does
  /// nothing while an edit is open.
  void TellBoundChange();

  /// Returns the text as a parameter may hold it: at most 63 bytes, and without line breaks. In the
  /// parameter's file, what follows a line break would be read as a line of its own.
  [[nodiscard]] static std::string CleanText(std::string_view text);
  /// Sets the value from a text, but tells no peer and does not ask for the change to be saved. Returns false
  /// when the text is refused. With `strictChoices`, a parameter with choices refuses every text that is
  /// neither one of them nor a single digit.
  bool Read(std::string_view text, bool strictChoices, Source source);
  /// Works out the number that a text stands for in a number parameter, and changes nothing. Read calls this
  /// under the lock of `details_`. The result consists of `accepted`, `value`, `text` and `sign`, in this
  /// order. Its `text` stays empty.
  [[nodiscard]] Reading ReadNumber(std::string_view text, bool strictChoices, Source source,
                                   const Details& details) const;
  /// Returns true when a number that comes from `source` is allowed for this parameter. `choices` are the
  /// parameter's own. They are passed because the caller already holds the lock of `details_`.
  [[nodiscard]] bool Accepts(double value, Source source, const TWFchoices& choices) const;
  /// Works out what a text parameter would hold once `text` is set, and changes nothing. Read calls this
  /// under the lock of `details_`. The result consists of `accepted`, `value`, `text` and `sign`, in this
  /// order. Its `value` and `sign` stay 0.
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
  /// Returns the text of a text parameter as the operator sees it, or as its file holds it.
  [[nodiscard]] std::string FormatText(Form form) const;
  /// Returns the value of a number parameter as text: as the operator sees it, or as its file holds it.
  [[nodiscard]] std::string FormatValue(Form form) const;
  /// Returns characters that cannot be typed for the parameter's type and limits. Where digitsOnly returns
  /// true, these are only signs and points, because RejectsChar refuses everything else but digits there in
  /// any case.
  [[nodiscard]] std::string Excluded(const Details& details) const;
  /// Returns the members of the JSON object that ToJson and ToJsonValue have in common. With `ownDecimals`, a
  /// real value has as many decimals as the parameter's format, otherwise six.
  [[nodiscard]] std::vector<std::string> JsonItems(bool ownDecimals) const;

  bool registered_ = false;         ///< the registry can find this parameter
  plat::Shared<Type> type_ = text;  ///< changes only with an Init operation or a peer's description
  std::atomic<bool> editing_ = false;
  plat::Shared<std::int8_t> sign_ = 0;  ///< -1 or 1 while a lone sign is all that was typed
  /// True when LoadBound has taken over a change that is not yet saved, and not yet told to the peers.
  plat::Shared<bool> boundChanged_ = false;
  plat::Shared<bool> anyStoredValue_ = false;  ///< the limits do not apply to a value from the file
  int id_ = 0;                                 ///< 0: none
  std::string name_;
  TWFbound bound_;
  // A new value is written into the bound variable first and into `value_` second. Both are read in the
  // opposite order, so whoever sees the new value also sees the new content of the variable. Otherwise he
  // would take the variable's old content for a change made by the program. Whoever sees the new content
  // beside the old value takes over the new value a moment early, which does no harm.
  std::atomic<double> value_ = 0;
  // `saved_` is the value from before the open edit.
  plat::Shared<double> min_ = 0, max_ = 0, default_ = 0, offset_ = 0, saved_ = 0;
  plat::Guarded<Details> details_;
  std::atomic<TWFparmGroup*> group_ = nullptr;  ///< null: the parameter is in no file
};

// These functions compare the raw value of a parameter or calculate with it, like the members EqualsInt to
// AndBool. The functions with an int take only the whole part of the value, except TWFparm_IntTimes, which
// cuts the decimals off the product. Nothing in the program calls them.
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
