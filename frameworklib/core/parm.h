#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "frameworklib/core/subscribers.h"
#include "platform/shared.h"

class TWFpage;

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

/// A typed setting, found by its numeric id (also the id of the control that shows it) or by its full name
/// "Group.Key". Named ones are stored in the file "Group.par" and must exist before the first Load. Any
/// thread may read and set.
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
    text,
    address,
    timeOfDay,
    date  ///< the text types
  };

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

  /// What every look-up answers for an unknown parameter; each set on it does nothing.
  static TWFparm& Null;
  [[nodiscard]] static TWFparm& GetById(int id);
  /// Throws std::logic_error for an id that is not in use.
  [[nodiscard]] static TWFparm& GetByIdChecked(int id);
  [[nodiscard]] static TWFparm& GetByName(std::string_view name) { return FindByName(name); }
  [[nodiscard]] static TWFparm& FindByName(std::string_view name);
  /// Every registered parameter: by id, then the unnumbered ones in the order of their making.
  [[nodiscard]] static std::vector<TWFparm*> All();

  [[nodiscard]] bool IsValid() const;
  [[nodiscard]] bool IsText() const;
  [[nodiscard]] Type type() const;
  [[nodiscard]] int id() const;
  [[nodiscard]] std::string name() const;

  // The value: raw, without the offset; while an edit is open GetInt gives the value saved at its start.
  [[nodiscard]] int GetInt() const;
  [[nodiscard]] double GetDouble() const;
  [[nodiscard]] std::string GetText() const;
  [[nodiscard]] bool IsNonZero() const;
  [[nodiscard]] bool IsZero() const;
  bool operator!() const { return IsZero(); }
  void SetInt(int value);
  bool SetValue(int value, bool notify);
  bool SetDouble(double value, bool notify);
  void AssignValue(const TWFparm& other);
  [[nodiscard]] bool DiffersFrom(const TWFparm& other) const;
  void ResetToDefault();

  // Text in and out.
  /// Reads a typed text by the rules of the type; false when it is refused.
  bool SetText(std::string_view text, bool notify, bool strictChoices);
  /// As typed by an operator or sent by a peer's page; an empty text clears a date or time.
  bool SetFromText(std::string_view text);
  void SetSavedText(std::string_view text);
  /// `display`: as the operator sees it, else as files and peers take it.
  [[nodiscard]] std::string Format(bool display) const;
  /// Whether the keyboard refuses the character.
  [[nodiscard]] bool RejectsChar(char c) const;
  /// True when what the parameter shows changed since the last call.
  [[nodiscard]] bool PollChange();
  [[nodiscard]] bool ChoicesChanged() const;
  [[nodiscard]] std::string ToJson() const;
  [[nodiscard]] std::string ToJsonValue(std::string_view key) const;

  // What it may hold and how it is shown.
  [[nodiscard]] double min() const;
  [[nodiscard]] double max() const;
  [[nodiscard]] int maxLength() const;
  [[nodiscard]] bool digitsOnly() const;
  [[nodiscard]] TWFchoices choices() const;
  [[nodiscard]] int ChoiceCount() const;
  void SetChoices(TWFchoices choices);
  void SetLimits(double min, double max);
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
  void LoadBound();

  // The files.
  /// Reads every group's file; false when one is missing. The first call closes the set of named parameters
  /// and starts the thread that saves changes a second after they were made.
  static bool Load();
  /// Writes the files of changed groups. `checkBound`: first looks for bound variables that were changed
  /// directly.
  static bool SaveAll(bool checkBound);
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
  /// Makes this unnamed parameter the local image of a peer's.
  bool ApplyDescription(const Description& description);

  // Comparison and arithmetic with the raw value.
  [[nodiscard]] bool EqualsInt(int a) const { return GetRawInt() == a; }
  [[nodiscard]] bool DiffersFromInt(int a) const { return GetDouble() != a; }
  [[nodiscard]] bool ExceedsInt(int a) const { return a < GetRawInt(); }
  [[nodiscard]] int TimesInt(int a) const;
  [[nodiscard]] double TimesDouble(double x) const { return GetDouble() * x; }
  [[nodiscard]] bool AndBool(bool flag) const { return flag && IsNonZero(); }

 private:
  /// The value truncated to int, also while an edit is open.
  [[nodiscard]] int GetRawInt() const;
};

[[nodiscard]] inline bool TWFparm_IntBelow(int a, const TWFparm& p) {
  return p.ExceedsInt(a);
}
