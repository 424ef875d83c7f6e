#include "frameworklib/core/parameters/parm.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <type_traits>
#include <utility>

#include "frameworklib/core/parameters/parm_hooks.h"
#include "frameworklib/core/parameters/parm_registry.h"
#include "frameworklib/core/upward.h"

constinit TWFparmHooks ParmHooks;

namespace {

/// Returns the value as a variable of type T holds it. A whole number that does not fit keeps only its low
/// bits, as usual in C++, so -1 becomes 255 in an unsigned byte. A float takes the nearest value that it can
/// hold, and so does not become infinite.
template <class T>
T InType(double value) {
  if constexpr (std::is_integral_v<T>) {
    return static_cast<T>(plat::clamp_to_integer<std::int64_t>(value));
  } else {
    using Limits = std::numeric_limits<T>;
    return static_cast<T>(std::clamp<double>(value, Limits::lowest(), Limits::max()));
  }
}

/// The formats that choose a special type of text. They are no formats for printf.
constexpr std::pair<TWFparm::Type, std::string_view> typeFormats[] = {
    {TWFparm::address, "%N"},
    {TWFparm::timeOfDay, "%T"},
    {TWFparm::date, "%D"},
};

/// Returns the type of a text parameter with that format.
TWFparm::Type TextTypeOf(std::string_view format) {
  const auto* const named =
      std::ranges::find(typeFormats, format, &std::pair<TWFparm::Type, std::string_view>::second);
  return named == std::end(typeFormats) ? TWFparm::text : named->first;
}

}  // namespace

// This object is never destroyed, because parameters are looked up until the process has ended.
TWFparm& TWFparm::Null = *new TWFparm;

TWFparm::TWFparm(std::string_view name, double min, double defaultValue, double max, TWFbound bound, int id,
                 std::string_view format, TWFchoices choices) {
  Init(name, min, defaultValue, max, bound, id, format, std::move(choices));
}

TWFparm::TWFparm(std::string_view name, std::string_view defaultText, plat::Guarded<std::string>* bound,
                 int id, std::string_view format, std::string_view excluded, TWFchoices choices) {
  InitText(name, defaultText, bound, id, format, excluded, std::move(choices));
}

// The copy is in no registry and no file, and no peer can find or follow it. So the members that serve only
// for that, such as `registered_`, `group_` and `subscribers`, are not copied.
TWFparm::TWFparm(const TWFparm& other)
    : type_(other.type_.load()),
      editing_(other.editing_.load()),
      sign_(other.sign_.load()),
      anyStoredValue_(other.anyStoredValue_.load()),
      id_(other.id_),
      name_(other.name_),
      bound_(other.bound_),
      value_(other.value_.load()),
      min_(other.min_.load()),
      max_(other.max_.load()),
      default_(other.default_.load()),
      offset_(other.offset_.load()),
      saved_(other.saved_.load()),
      details_(other.details_.get()) {}

TWFparm::~TWFparm() {
  if (registered_) TWFparmRegistry::Instance().Remove(*this);
}

void TWFparm::Init(std::string_view name, double min, double defaultValue, double max, TWFbound bound, int id,
                   std::string_view format, TWFchoices choices) {
  if (!IsValid()) return;
  // TWFbound lists the variables' types in the order of `Type`, so the index of a variable's type in that
  // list is the parameter's type.
  if (bound.index() >= text)
    throw std::logic_error("A number cannot be bound to a text: " + std::string(name));
  Renew(name, bound, id);
  SetUpNumber(static_cast<Type>(bound.index()), min, defaultValue, max, format, std::move(choices));
  Register();
}

void TWFparm::InitText(std::string_view name, std::string_view defaultText, plat::Guarded<std::string>* bound,
                       int id, std::string_view format, std::string_view excluded, TWFchoices choices) {
  if (!IsValid()) return;
  Renew(name, bound, id);
  SetUpText(defaultText, format, excluded, std::move(choices));
  Register();
}

void TWFparm::InitInt(std::string_view name, int min, int defaultValue, int max, std::string_view format,
                      int id) {
  Init(name, min, defaultValue, max, TWFunbound<std::int32_t>, id, format);
}

void TWFparm::InitDouble(std::string_view name, double min, double defaultValue, double max,
                         std::string_view format, int id) {
  Init(name, min, defaultValue, max, TWFunbound<double>, id, format);
}

void TWFparm::InitChoices(std::string_view name, TWFchoices choices, int id) {
  // The limits of 0 and 100 are the same for every list. A typed index must lie within them, and must also be
  // the index of a choice.
  Init(name, 0, 0, 100, TWFunbound<std::uint8_t>, id, "", std::move(choices));
}

void TWFparm::Renew(std::string_view name, TWFbound bound, int id) {
  TWFparmRegistry& registry = TWFparmRegistry::Instance();
  // After the first Load, a parameter that is in the registry with a name must stay there. The store, which
  // saves the parameters, points to all that have names. So Remove would also end the store, and no parameter
  // would be saved any more. To prevent that, CheckNew gets the old name of such a parameter, and throws. The
  // new name may be empty, and CheckNew would accept that.
  registry.CheckNew(registered_ && !name_.empty() ? name_ : name, id);
  if (std::exchange(registered_, false)) registry.Remove(*this);
  name_ = name;
  id_ = id;
  bound_ = bound;
  editing_ = false;
  sign_ = 0;
  boundChanged_ = anyStoredValue_ = false;
  min_ = max_ = default_ = offset_ = saved_ = 0;
  details_.set({});
}

void TWFparm::SetUpNumber(Type type, double min, double defaultValue, double max, std::string_view format,
                          TWFchoices choices) {
  details_.with([&](Details& details) {
    // The type changes under the lock too, so whoever holds the lock reads a type that fits the details.
    type_ = type;
    // A parameter without a usable format shows a whole number without decimals, and any other with two.
    details.format = {format, TWFparmFormat::Argument::number, type < real32 ? "%.0lf" : "%.2lf"};
    details.choices = std::move(choices);
  });
  min_ = min;
  max_ = max;
  default_ = defaultValue;
  PutNumber(defaultValue);
}

void TWFparm::SetUpText(std::string_view defaultText, std::string_view format, std::string_view excluded,
                        TWFchoices choices) {
  const std::string text = CleanText(defaultText);
  details_.with([&](Details& details) {
    type_ = TextTypeOf(format);
    details.defaultText = text;
    // The formats of the special types are not for printf, so those types are shown as plain text.
    details.format = {type_ == TWFparm::text ? format : "%s", TWFparmFormat::Argument::text, "%s"};
    details.excluded = excluded;
    details.choices = std::move(choices);
  });
  PutText(text);
}

void TWFparm::Register() {
  if (id_ == 0 && name_.empty()) return;
  TWFparmRegistry::Instance().Add(*this);
  registered_ = true;
}

TWFparm& TWFparm::GetById(int id) {
  TWFparm* const parm = TWFparmRegistry::Instance().Find(id);
  return parm ? *parm : Null;
}

TWFparm& TWFparm::GetByIdChecked(int id) {
  TWFparm& parm = GetById(id);
  if (parm.IsValid()) return parm;
  // The message tells how the id is wrong. The first message is for a program that has not made its
  // parameters yet, and so cannot have loaded them either. The others say that the id is above all others, or
  // that it lies in a gap.
  int highest = 0;
  for (const TWFparm* one : All()) highest = std::max(highest, one->id());
  throw std::logic_error(highest == 0   ? "Cannot access parameter before calling 'Load()'"
                         : id > highest ? "Parameter ID out of bound"
                                        : "Invalid parameter ID");
}

TWFparm& TWFparm::FindByName(std::string_view name) {
  const TWFparmStore* const store = TWFparmRegistry::Instance().Store();
  TWFparm* const parm = store ? store->Find(name) : nullptr;
  return parm ? *parm : Null;
}

std::vector<TWFparm*> TWFparm::All() {
  return TWFparmRegistry::Instance().All();
}

bool TWFparm::Load() {
  return TWFparmRegistry::Instance().MakeStore().Load();
}

bool TWFparm::IsLoaded() {
  return TWFparmRegistry::Instance().Store() != nullptr;
}

bool TWFparm::SaveAll(bool checkBound) {
  TWFparmStore* const store = TWFparmRegistry::Instance().Store();
  return !store || store->Save(checkBound);
}

bool TWFparm::IsParameterFile(std::string_view content) {
  const TWFparmStore* const store = TWFparmRegistry::Instance().Store();
  return !store || store->HoldsParameters(content);
}

std::optional<std::string> TWFparm::ReadFromFile(std::string_view name) {
  return TWFparmStore::ReadFromFile(name);
}

bool TWFparm::IsValid() const {
  return this != &Null;
}

bool TWFparm::IsText() const {
  return type_ >= text;
}

TWFparm::Type TWFparm::type() const {
  return type_;
}

int TWFparm::id() const {
  return id_;
}

std::string TWFparm::name() const {
  return name_;
}

int TWFparm::GetInt() const {
  return plat::clamp_to_integer<int>(GetDouble());
}

int TWFparm::GetRawInt() const {
  return plat::clamp_to_integer<int>(value_);
}

std::string TWFparm::GetText() const {
  return details_.with([&](const Details& details) {
    if (IsText()) return details.text;
    const std::string* const choice = ChoiceAt(details.choices, value_);
    return choice ? *choice : "";
  });
}

bool TWFparm::IsNonZero() const {
  return value_ != 0;
}

bool TWFparm::IsZero() const {
  return IsText() ? GetText().empty() : value_ == 0;
}

int TWFparm::TimesInt(int a) const {
  return plat::clamp_to_integer<int>(value_ * a);
}

void TWFparm::SetInt(int value) {
  SetValue(value, true);
}

bool TWFparm::SetValue(int value, bool notify) {
  return SetDouble(value, notify);
}

bool TWFparm::SetDouble(double value, bool notify) {
  if (!IsValid() || !std::isfinite(value)) return false;
  if (IsText()) {
    const auto text = TextOfValue(value);
    if (!text) return false;
    PutText(*text);
  } else {
    PutNumber(value);
  }
  Changed(notify);
  return true;
}

void TWFparm::AssignValue(const TWFparm& other) {
  if (!IsValid()) return;
  if (!IsText()) {
    value_ = other.value_.load();
    return;
  }
  std::string text = other.GetText();
  details_.with([&](Details& details) {
    value_ = ValueOfText(text, details.choices);
    // The swap leaves the old text in `text`, so its memory is freed after the lock.
    std::swap(details.text, text);
  });
}

bool TWFparm::DiffersFrom(const TWFparm& other) const {
  return IsText() ? GetText() != other.GetText() : value_ != other.value_;
}

void TWFparm::ResetToDefault() {
  if (!IsValid()) return;
  if (IsText()) {
    PutText(details_.with([](const Details& details) { return details.defaultText; }));
  } else {
    PutNumber(default_);
  }
  Changed(true);  // does nothing while an edit is open
}

void TWFparm::PutNumber(double value, std::int8_t sign) {
  if (type_ < real32) value = std::trunc(value);  // the types before `real32` are whole numbers
  // The bound variable is written before the value. Otherwise a thread that sees the new value could find the
  // old content in the variable, and take it for a change made by the program. A thread that finds the new
  // content beside the old value takes over the new value a moment early, which does no harm.
  if (!editing_) value = WriteBound(value, /*text=*/{});
  value_ = value;
  sign_ = sign;
}

void TWFparm::PutText(std::string text) {
  // The bound variable is written before the text, so that no thread takes its old content for a change made
  // by the program.
  if (!editing_) WriteBound(/*value=*/0, text);
  details_.with([&](Details& details) {
    value_ = ValueOfText(text, details.choices);
    // The swap leaves the old text in `text`, so its memory is freed after the lock.
    std::swap(details.text, text);
  });
}

void TWFparm::Changed(bool notify) {
  if (editing_) return;
  if (notify) subscribers.QueueParmText(*this, /*force=*/false);
  if (TWFparmGroup* const group = group_.load(std::memory_order_acquire)) group->CountChange();
  if (const auto onChange = ParmHooks.onChange.load()) onChange(*this);
}

double TWFparm::min() const {
  return min_;
}

double TWFparm::max() const {
  return max_;
}

TWFchoices TWFparm::choices() const {
  return details_.with([](const Details& details) { return details.choices; });
}

int TWFparm::ChoiceCount() const {
  const TWFchoices list = choices();
  return list ? static_cast<int>(list->size()) : 0;
}

void TWFparm::SetChoices(TWFchoices choices) {
  if (!IsValid()) return;
  details_.with([&](Details& details) {
    // The swap leaves the old list in `choices`, so its memory is freed after the lock.
    std::swap(details.choices, choices);
    // The value of a text is its index in the list of choices. In the new list the same text may have another
    // index.
    if (IsText()) value_ = ValueOfText(details.text, details.choices);
  });
}

void TWFparm::SetLimits(double min, double max) {
  if (!IsValid() || !std::isfinite(min) || !std::isfinite(max)) return;
  min_ = min;
  max_ = max;
}

void TWFparm::AllowAnyStoredValue() {
  if (IsValid()) anyStoredValue_ = true;
}

void TWFparm::SetOffset(double offset) {
  if (IsValid() && std::isfinite(offset)) offset_ = offset;
}

bool TWFparm::SetDefault(double value) {
  if (!IsValid() || !std::isfinite(value)) return false;
  return default_.exchange(value) != value;
}

void TWFparm::SetPage(std::string_view name) {
  const auto findPage = Upward.findPage.load();
  if (TWFpage* const page = findPage ? findPage(name) : nullptr) SetHelpPage(page);
}

void TWFparm::SetHelpPage(TWFpage* page) {
  if (IsValid()) details_.with([&](Details& details) { details.page = page; });
}

TWFpage* TWFparm::page() const {
  return details_.with([](const Details& details) { return details.page; });
}

std::string TWFparm::BeginEdit() {
  if (!IsValid()) return {};
  // The edit has to begin with what the program has written into the bound variable. LoadBound also notes
  // that this change is still to be saved and told to the peers.
  LoadBound();
  const std::string present = details_.with([&](Details& details) {
    // If an edit is already open, the value from before that edit is kept.
    if (!editing_) {
      details.savedText = details.text;
      saved_ = value_;
    }
    return details.text;
  });
  editing_ = true;
  return type_ == text ? present : "";
}

void TWFparm::EndEdit() {
  if (!IsValid()) return;
  sign_ = 0;  // a '-' or '+' that was typed without a number is no longer shown
  // The bound variable is written before the edit is closed. Once the edit is closed, other threads compare
  // the variable with the value, and would take old content of the variable for a change made by the program.
  value_ = WriteBound(value_, GetText());
  editing_ = false;
  // Tells the browsers that follow the program of the new value. Changes without an edit are told to them
  // elsewhere, such as when a control of the panel is refreshed.
  SSE_NotifyChannel(sseParameters);
  Changed(true);
}

void TWFparm::CancelEdit() {
  if (!editing_) return;
  // The bound variable needs no change, because the edit has never written it.
  details_.with([&](Details& details) {
    details.text = details.savedText;
    value_ = saved_;
  });
  sign_ = 0;  // a '-' or '+' that was typed without a number is no longer shown
  editing_ = false;
}

bool TWFparm::IsEditing() const {
  return editing_;
}

bool TWFparm::IsBound() const {
  return std::visit([](const auto* variable) { return variable != nullptr; }, bound_);
}

double TWFparm::WriteBound(double value, const std::string& text) {
  std::visit(
      [&]<class Variable>(Variable* variable) {
        if (!variable) return;
        if constexpr (std::is_same_v<Variable, plat::Guarded<std::string>>) {
          variable->set(text);
        } else {
          using T = typename Variable::value_type;
          const T held = InType<T>(value);
          *variable = held;
          // A variable for whole numbers may now hold another number, which the parameter then takes too. A
          // float holds the nearest value that it can, but the parameter keeps the exact one.
          if constexpr (std::is_integral_v<T>) value = held;
        }
      },
      bound_);
  return value;
}

// Only a whole number can be too large for its variable. A float takes the nearest value that it can hold.
bool TWFparm::FitsBound(double value) const {
  return std::visit(
      [&]<class Variable>(Variable* variable) {
        if constexpr (!std::is_same_v<Variable, plat::Guarded<std::string>>) {
          using T = typename Variable::value_type;
          if constexpr (std::is_integral_v<T>) return !variable || plat::to_integer<T>(value).has_value();
        }
        return true;
      },
      bound_);
}

std::optional<double> TWFparm::BoundNumberOtherThan(double seen) const {
  if (editing_) return std::nullopt;
  return std::visit(
      [&]<class Variable>(Variable* variable) -> std::optional<double> {
        if constexpr (!std::is_same_v<Variable, plat::Guarded<std::string>>) {
          if (!variable) return std::nullopt;
          using T = typename Variable::value_type;
          const T now = *variable;
          // `seen` is compared as the variable would hold it, since a float may round it. A number that is
          // not finite cannot be a parameter's value, so it is passed over.
          if (now != InType<T>(seen) && std::isfinite(static_cast<double>(now))) return now;
        }
        return std::nullopt;
      },
      bound_);
}

std::optional<std::string> TWFparm::BoundTextOtherThan(const std::string& seen) const {
  const auto* const variable = std::get_if<plat::Guarded<std::string>*>(&bound_);
  if (editing_ || !variable || !*variable) return std::nullopt;
  std::string now = CleanText((*variable)->get());
  if (now == seen) return std::nullopt;
  return now;
}

bool TWFparm::BoundDiffers() const {
  return IsText() ? BoundTextOtherThan(GetText()).has_value() : BoundNumberOtherThan(value_).has_value();
}

void TWFparm::LoadBound() {
  // The value changes only if it is still the one that was compared. If another thread has set the parameter
  // meanwhile, that newer value stays. `boundChanged_` notes that the new value is not yet saved, and that
  // the peers do not know it yet.
  if (!IsText()) {
    double seen = value_;
    const auto now = BoundNumberOtherThan(seen);
    if (now && value_.compare_exchange_strong(seen, *now)) boundChanged_ = true;
    return;
  }
  const std::string seen = GetText();
  const auto now = BoundTextOtherThan(seen);
  if (!now) return;
  details_.with([&](Details& details) {
    // Here too, a text that another thread has set meanwhile stays.
    if (details.text != seen) return;
    details.text = *now;
    value_ = ValueOfText(*now, details.choices);
    boundChanged_ = true;
  });
}

void TWFparm::StoreBound() {
  if (!editing_) WriteBound(value_, GetText());
}

void TWFparm::TellBoundChange() {
  LoadBound();
  if (!editing_ && boundChanged_.exchange(false)) Changed(true);
}

TWFparm::Description TWFparm::Describe() const {
  // Format takes the lock of `details_`, so it has to be called before that lock is held.
  const std::string shown = Format(forDisplay);
  // This is the parameter's own value. The program may have written a newer value into the bound variable.
  // BoundNumberOtherThan returns that newer value below, and the peer then gets it.
  const double value = GetDouble();
  return details_.with([&](const Details& details) {
    Description description{.type = type_,
                            .format = details.format.Source(),
                            .min = min_,
                            .defaultValue = default_,
                            .max = max_,
                            .value = BoundNumberOtherThan(value).value_or(value),
                            .defaultText = details.defaultText,
                            .displayText = shown,
                            .excluded = Excluded(details),
                            .choices = {}};
    // Addresses, times and dates are shown with the format "%s". But the peer gets the format that names
    // their type, such as "%T".
    for (const auto& [type, format] : typeFormats) {
      if (type_ == type) description.format = format;
    }
    if (details.choices) description.choices = *details.choices;
    return description;
  });
}

bool TWFparm::ApplyDescription(const Description& description) {
  if (!IsValid() || !name_.empty() || IsBound()) return false;
  if (description.type < int8 || description.type > date) return false;
  // An edit that is open ends, and the description replaces what was typed. But the typed value stays when
  // one of the description's numbers is refused below.
  editing_ = false;
  // At the end of this function the value is taken from the text that the peer shows. Unlike the number
  // `description.value`, this text contains the offset that the peer adds for display (see SetOffset). So
  // this parameter needs no offset of its own.
  offset_ = 0;
  TWFchoices choices;
  if (!description.choices.empty()) {
    choices = std::make_shared<const std::vector<std::string>>(description.choices);
  }
  if (description.type >= text) {
    SetUpText(description.defaultText, description.format, description.excluded, std::move(choices));
  } else {
    for (const double number : {description.min, description.defaultValue, description.max}) {
      if (!std::isfinite(number)) return false;
    }
    SetUpNumber(description.type, description.min, description.defaultValue, description.max,
                description.format, std::move(choices));
  }
  // `notify` is off, so no peer is told of a value that has itself come from a peer.
  return SetText(description.displayText, {.notify = false});
}
