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

/// The texts that a parameter's value chooses from.
using TWFchoices = std::shared_ptr<const std::vector<std::string>>;

/// The variable of the program that a parameter keeps equal to its value. Its type is the parameter's type,
/// also when there is no variable: `TWFunbound<int>`.
using TWFbound =
    std::variant<plat::Shared<std::int8_t>*, plat::Shared<std::uint8_t>*, plat::Shared<std::int16_t>*,
                 plat::Shared<std::uint16_t>*, plat::Shared<std::int32_t>*, plat::Shared<std::uint32_t>*,
                 plat::Shared<float>*, plat::Shared<double>*, plat::Guarded<std::string>*>;
template <class T>
inline constexpr plat::Shared<T>* TWFunbound = nullptr;

/// How TWFparm::SetText takes a text.
struct TWFtextOptions {
  bool notify = true;          ///< the peers that follow the parameter are told
  bool strictChoices = false;  ///< a parameter with choices takes only a choice or a single digit
};

/// A typed setting, found by its numeric id (also the id of the control that shows it) or by its full name
/// "Group.Key". Named ones are stored in the file "Group.par", must exist before the first Load and live to
/// the end of the run: when the first of them is destroyed, saving and finding by name end. Any thread may
/// read and set; setting waits for no file.
class TWFparm {
 public:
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
  enum Form {
    forDisplay,  ///< as the operator sees it
    forFile      ///< as files hold it, which is without what an open edit typed
  };

  /// An empty text that cannot be found, until one of the Init operations makes something of it.
  TWFparm() = default;
  /// A number. With choices it is the index of one of them. min equal to max: no limits.
  TWFparm(std::string_view name, double min, double defaultValue, double max, TWFbound bound, int id,
          std::string_view format, TWFchoices choices = nullptr);
  /// A text of at most 63 bytes; the format "%N" makes it a network address, "%T" a time of day, "%D" a date.
  TWFparm(std::string_view name, std::string_view defaultText, plat::Guarded<std::string>* bound, int id,
          std::string_view format = "%s", std::string_view excluded = {}, TWFchoices choices = nullptr);
  /// A copy is not registered.
  TWFparm(const TWFparm& other);
  TWFparm& operator=(const TWFparm&) = delete;
  ~TWFparm();

  // Make another parameter of this one, as the constructors would; its subscribers stay. No other thread may
  // use it meanwhile. After the first Load they throw std::logic_error for one that has or would get a name.
  void Init(std::string_view name, double min, double defaultValue, double max, TWFbound bound, int id,
            std::string_view format, TWFchoices choices = nullptr);
  void InitText(std::string_view name, std::string_view defaultText, plat::Guarded<std::string>* bound,
                int id, std::string_view format = "%s", std::string_view excluded = {},
                TWFchoices choices = nullptr);
  void InitInt(std::string_view name, int min, int defaultValue, int max, std::string_view format, int id);
  void InitDouble(std::string_view name, double min, double defaultValue, double max, std::string_view format,
                  int id);
  void InitChoices(std::string_view name, TWFchoices choices, int id);

  /// What every look-up answers for an unknown parameter; each set on it does nothing.
  static TWFparm& Null;
  [[nodiscard]] static TWFparm& GetById(int id);
  /// Throws std::logic_error for an id that is not in use.
  [[nodiscard]] static TWFparm& GetByIdChecked(int id);
  [[nodiscard]] static TWFparm& GetByName(std::string_view name) { return FindByName(name); }
  [[nodiscard]] static TWFparm& FindByName(std::string_view name);
  /// Every parameter that can be found: by id, then those that have only a name, in the order of their
  /// making.
  [[nodiscard]] static std::vector<TWFparm*> All();

  [[nodiscard]] bool IsValid() const;
  [[nodiscard]] bool IsText() const;
  [[nodiscard]] Type type() const;
  [[nodiscard]] int id() const;
  [[nodiscard]] std::string name() const;

  // The value that counts, without the offset: while an edit is open, the one saved at its start. These three
  // take no lock, and are how the machine reads its settings.
  [[nodiscard]] int GetInt() const;
  [[nodiscard]] double GetDouble() const { return editing_ ? saved_.load() : value_.load(); }
  [[nodiscard]] bool IsOn() const { return GetDouble() != 0; }

  // The raw value: while an edit is open, what was typed so far, right or wrong.
  [[nodiscard]] int GetRawInt() const;
  [[nodiscard]] double GetRawDouble() const { return value_; }
  [[nodiscard]] std::string GetText() const;
  [[nodiscard]] bool IsNonZero() const;
  /// True for the number 0 and for an empty text. IsNonZero asks only for the number, which most texts do not
  /// have.
  [[nodiscard]] bool IsZero() const;
  bool operator!() const { return IsZero(); }

  // Setting a number tests no range.
  void SetInt(int value);
  bool SetValue(int value, bool notify);
  bool SetDouble(double value, bool notify);
  /// Takes the value of `other`, and tells neither the bound variable nor the files nor a peer.
  void AssignValue(const TWFparm& other);
  [[nodiscard]] bool DiffersFrom(const TWFparm& other) const;
  void ResetToDefault();

  // Text in and out.
  /// Reads a typed text by the rules of the type; false when it is refused. A refused text changes nothing,
  /// except in an open edit, which shows what was typed so far.
  bool SetText(std::string_view text, TWFtextOptions options = {});
  /// Takes a text that an operator typed or a peer's page sent; an empty one clears a date or time.
  bool SetFromText(std::string_view text);
  void SetSavedText(std::string_view text);
  /// Shows what the program wrote into the bound variable, also before LoadBound has taken it over.
  [[nodiscard]] std::string Format(Form form) const;
  /// Shows any number, such as a limit, as this parameter shows its value.
  [[nodiscard]] std::string FormatNumber(double number) const;
  /// Whether the keyboard refuses the character.
  [[nodiscard]] bool RejectsChar(wchar_t c) const;
  /// True when what the parameter shows changed since the last call.
  [[nodiscard]] bool PollChange();
  [[nodiscard]] bool ChoicesChanged() const;
  [[nodiscard]] std::string ToJson() const;
  [[nodiscard]] std::string ToJsonValue(std::string_view key) const;

  // What the parameter may hold, and how it is shown.
  [[nodiscard]] double min() const;
  [[nodiscard]] double max() const;
  [[nodiscard]] int maxLength() const;
  [[nodiscard]] bool digitsOnly() const;
  [[nodiscard]] TWFchoices choices() const;
  [[nodiscard]] int ChoiceCount() const;
  void SetChoices(TWFchoices choices);
  void SetLimits(double min, double max);
  /// Lets the parameter take any value from its file, as the program writes into it what it measured: the
  /// limits then bind the operator alone. Any other parameter takes from its file only a value within its
  /// limits, its default or one of its choices.
  void AllowAnyStoredValue();
  void SetOffset(double offset);
  /// True when the default changed.
  bool SetDefault(double value);

  /// The page that helps to edit this parameter, shown beside the keyboard. An unknown name changes nothing.
  void SetPage(std::string_view name);
  void SetHelpPage(TWFpage* page);
  [[nodiscard]] TWFpage* page() const;

  // An edit by the operator: until it ends nothing reaches the bound variable, the files or a peer.
  std::string BeginEdit();
  void EndEdit();
  void CancelEdit();
  [[nodiscard]] bool IsEditing() const;

  // The bound variable.
  [[nodiscard]] bool BoundDiffers() const;
  void StoreBound();
  /// Takes over what the program wrote into the variable. The saver does so every ten seconds, and tells the
  /// files and the peers.
  void LoadBound();

  // The files.
  /// Reads every group's file; false when one is missing or cannot be read. The first call closes the set of
  /// named parameters and starts the thread that saves changes a second after they were made.
  static bool Load();
  /// Whether the first Load has begun.
  [[nodiscard]] static bool IsLoaded();
  /// Writes the files of changed groups. `checkBound`: first looks for bound variables that were changed
  /// directly.
  static bool SaveAll(bool checkBound);
  /// Whether a parameter file with that content is one of this program. Until the first Load each counts.
  [[nodiscard]] static bool IsParameterFile(std::string_view content);
  /// A value straight from its file, before the parameters are loaded.
  [[nodiscard]] static std::optional<std::string> ReadFromFile(std::string_view name);

  // The exchange with other programs.
  TWFsubscriberList subscribers;
  plat::Guarded<std::string> exportName;
  plat::Shared<bool> exportWritable = false;

  /// A parameter as a peer describes it.
  struct Description {
    Type type = text;
    std::string format;
    double min = 0, defaultValue = 0, max = 0, value = 0;
    std::string defaultText;
    std::string displayText;
    std::string excluded;
    std::vector<std::string> choices;
  };
  [[nodiscard]] Description Describe() const;
  /// Makes this parameter, which has neither a name nor a bound variable, the local image of a peer's.
  bool ApplyDescription(const Description& description);

  // Comparison and arithmetic with the raw value.
  [[nodiscard]] bool EqualsInt(int a) const { return GetRawInt() == a; }
  [[nodiscard]] bool DiffersFromInt(int a) const { return GetRawDouble() != a; }
  [[nodiscard]] bool ExceedsInt(int a) const { return a < GetRawInt(); }
  [[nodiscard]] int TimesInt(int a) const;
  [[nodiscard]] double TimesDouble(double x) const { return GetRawDouble() * x; }
  [[nodiscard]] bool AndBool(bool flag) const { return flag && IsNonZero(); }

 private:
  friend class TWFparmStore;

  /// All that is not a number, under one small lock.
  struct Details {
    std::string text, savedText, defaultText;  ///< of the text types
    TWFparmFormat format;
    std::string excluded;  ///< of plain texts
    TWFchoices choices;
    TWFpage* page = nullptr;
    std::optional<std::string> polledText;
    TWFchoices polledChoices;
  };
  /// What a text says by the rules of the type.
  struct Reading {
    bool accepted = false;
    double value = 0;
    std::string text;
    std::int8_t sign = 0;
  };
  enum class Source { typed, file };

  /// Takes the parameter out of the registry and gives it a new identity, without a value yet.
  void Renew(std::string_view name, TWFbound bound, int id);
  void SetUpNumber(Type type, double min, double defaultValue, double max, std::string_view format,
                   TWFchoices choices);
  void SetUpText(std::string_view defaultText, std::string_view format, std::string_view excluded,
                 TWFchoices choices);
  void Register();

  void PutNumber(double value, std::int8_t sign = 0);
  void PutText(std::string text);
  void Changed(bool notify);

  [[nodiscard]] bool IsBound() const;
  /// Returns the value, or the whole number that the variable holds in its place.
  double WriteBound(double value, const std::string& text);
  /// What the program wrote directly into the bound variable, if that is not `seen`, the parameter's own
  /// value as it was read before. None during an edit.
  [[nodiscard]] std::optional<double> BoundNumberOtherThan(double seen) const;
  [[nodiscard]] std::optional<std::string> BoundTextOtherThan(const std::string& seen) const;
  /// Whether the bound variable, if there is one, can hold the number.
  [[nodiscard]] bool FitsBound(double value) const;
  void TellBoundChange();

  /// A text as a parameter may hold it: 63 bytes, and no line break that would forge a line of the file.
  [[nodiscard]] static std::string CleanText(std::string_view text);
  bool Read(std::string_view text, bool strictChoices, Source source);
  [[nodiscard]] Reading ReadNumber(std::string_view text, bool strictChoices, Source source,
                                   const Details& details) const;
  [[nodiscard]] bool Accepts(double value, Source source, const TWFchoices& choices) const;
  [[nodiscard]] Reading ReadText(std::string_view text, bool strictChoices, Source source,
                                 const Details& details) const;
  /// The value of a text parameter follows its text: the choice's index, seconds of a time or date.
  [[nodiscard]] double ValueOfText(const std::string& text, const TWFchoices& choices) const;
  [[nodiscard]] std::optional<std::string> TextOfValue(double value) const;
  /// The choice that a value stands for, or null.
  [[nodiscard]] static const std::string* ChoiceAt(const TWFchoices& choices, double value);
  [[nodiscard]] std::string FormatText(Form form) const;
  [[nodiscard]] std::string FormatValue(Form form) const;
  [[nodiscard]] std::string Excluded(const Details& details) const;
  /// The members that both JSON texts share.
  [[nodiscard]] std::vector<std::string> JsonItems(bool ownDecimals) const;

  bool registered_ = false;
  plat::Shared<Type> type_ = text;  ///< fixed, but for a peer's image
  std::atomic<bool> editing_ = false;
  plat::Shared<std::int8_t> sign_ = 0;       ///< -1 or 1 while a lone sign is all that was typed
  plat::Shared<bool> boundChanged_ = false;  ///< LoadBound took a change over that nobody was told of yet
  plat::Shared<bool> anyStoredValue_ = false;
  int id_ = 0;
  std::string name_;
  TWFbound bound_;
  // The bound variable is written before the value and read after it, so that nobody who sees a new value
  // takes the variable's old one for a change made by the program.
  std::atomic<double> value_ = 0;
  plat::Shared<double> min_ = 0, max_ = 0, default_ = 0, offset_ = 0, saved_ = 0;
  plat::Guarded<Details> details_;
  std::atomic<TWFparmGroup*> group_ = nullptr;
};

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
