#include "frameworklib/core/errors.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <tuple>
#include <utility>

#include "frameworklib/core/app.h"
#include "frameworklib/core/error_flags.h"
#include "frameworklib/core/log/logger.h"
#include "frameworklib/core/upward.h"
#include "frameworklib/core/write_filter.h"

namespace {

/// The class of the object that TWFerrorUnit::any points to. It stands for every unit.
class AnyUnit final : public TWFerrorUnit {
 public:
  [[nodiscard]] int ErrorUnitId() const override { return errorAnyUnit; }
  [[nodiscard]] std::string ErrorUnitName() const override { return {}; }
  [[nodiscard]] std::string ErrorAxisName(int /*axis*/) const override { return {}; }
};
constinit const AnyUnit anyUnit{};

/// Returns the fields by which the list of all errors is sorted, the most important first.
auto ListOrder(const TWFerrorDef& entry) {
  return std::tie(entry.code, entry.unit, entry.sub1, entry.sub2, entry.sub3);
}

/// Returns how well an entry of the registry fits a raised error (`request`) of the same code. A higher
/// number is better, and 0 means that the entry does not fit. An entry that is for the request's own unit or
/// axis, or has the same first sub-code, fits better than one that has only the code in common with the
/// request. Different sub-codes do not rule out an entry for the request's own unit or axis. So a driver's
/// general text, which is registered without sub-codes, can also serve for sub-codes that have no text.
int Fit(const TWFerrorDef& entry, const TWFerrorDef& request) {
  constexpr int agreement = 0x100;  // entries that have only the code in common get less than this
  // Points for all that entry and request have in common. The same unit gives more points than the same axis,
  // and the same axis more than all sub-codes together.
  int score = 0;
  // If the request names a unit, the entry has to be for that unit or for any unit. If the request names
  // none, the entry's unit does not matter. The same holds for the axis. An entry for any unit or axis gets
  // no points for that.
  if (request.unit != errorNoUnit) {
    if (entry.unit == request.unit) {
      score += 0x20;
    } else if (entry.unit != errorAnyUnit) {
      return 0;
    }
  }
  if (request.axis != errorNoAxis) {
    if (entry.axis == request.axis) {
      score += 0x10;
    } else if (entry.axis != errorAnyAxis) {
      return 0;
    }
  }
  // A sub-code counts only when those before it agree too.
  if (entry.sub1 == request.sub1) {
    score += 8;
    if (entry.sub2 == request.sub2) {
      score += 4;
      if (entry.sub3 == request.sub3) score += 2;
    }
  }
  if (score > 0) return agreement + score;

  // Entry and request have only the code in common. An entry whose first sub-code is 0 still fits, because it
  // can stand for all errors with this code. It fits best when its other sub-codes are 0 too, and worst when
  // the second is not.
  if (entry.sub1 != 0) return 0;
  if (entry.sub2 != 0) return 8;
  return entry.sub3 != 0 ? 12 : 14;
}

/// Returns the text for a negative code, which tells why an account was refused. At present nothing raises
/// the code -2, because two accounts may have the same password.
std::string_view AccountMessage(int code) {
  switch (code) {
    case -1:
      return "<Username already taken>";
    case -2:
      return "<Duplicated password>";
    case -3:
      return "<Password mismatch>";
    default:
      return {};
  }
}

/// Returns the identification of an error, such as "#514,U3:0,1" for the code 514, unit 3, axis 0 and
/// sub-code 1. Unit and axis are left out when the error belongs to no particular one, and so are sub-codes
/// of 0 at the end.
std::string IdText(const TWFerrorDef& request, bool hexSubCodes) {
  std::string id = fmt::format("#{}", request.code);
  if (request.unit > 0) id += fmt::format(",U{}", request.unit);
  if (request.axis >= 0) id += fmt::format(":{}", request.axis);

  const int subCodes[] = {request.sub1, request.sub2, request.sub3};
  std::size_t count = std::size(subCodes);
  while (count > 0 && subCodes[count - 1] == 0) --count;
  for (std::size_t i = 0; i < count; ++i) {
    id += hexSubCodes ? fmt::format(",0x{:X}", static_cast<unsigned>(subCodes[i]))
                      : fmt::format(",{}", subCodes[i]);
  }
  return id;
}

// The next three functions return the names of a unit, an axis, or both, as they stand in messages. The words
// in angle brackets are translated later. The result is empty when the error has no such name. DeviceText
// gets the unit's name separately, because the caller may put a placeholder in its place.
std::string UnitText(const TWFerrorDef& request) {
  return request.unitName.empty() ? std::string() : fmt::format("<{} unit>", request.unitName);
}

std::string AxisText(const TWFerrorDef& request) {
  return request.axisName.empty() ? std::string() : fmt::format("<{} axis>", request.axisName);
}

std::string DeviceText(const TWFerrorDef& request, std::string_view unitName) {
  if (request.axisName.empty()) return UnitText(request);
  return fmt::format("<{}:{} unit>", unitName, request.axisName);
}

/// Returns the message that a template gives for a request. Each placeholder, which is a '$' and the
/// character behind it, is replaced by its text. An unknown placeholder is left out. The texts that are put
/// in come from devices, peers and files, so they are not searched for further placeholders. With `describe`
/// the message shows visible placeholders for what the request can't tell.
std::string Expand(std::string_view pattern, const TWFerrorDef& request, std::string_view idText,
                   bool describe) {
  const auto orVisible = [describe](const std::string& text, const char* placeholder) {
    return text.empty() && describe ? placeholder : text;
  };
  // The custom text is what whoever raises the error adds to the message. It stands in the place of "$m", or
  // at the end of a template without "$m". With `describe` there is no custom text: "$m" becomes a visible
  // placeholder, and nothing is added at the end.
  const std::string_view custom = describe ? std::string_view("[custom_message]") : request.text;
  bool hasCustom = describe;
  std::string message;
  for (std::size_t i = 0; i < pattern.size(); ++i) {
    if (pattern[i] != '$') {
      message += pattern[i];
      continue;
    }
    // A '$' at the very end of the template is dropped.
    if (++i == pattern.size()) break;
    switch (pattern[i]) {
      case '1':
        message += std::to_string(request.sub1);
        break;
      case '2':
        message += std::to_string(request.sub2);
        break;
      case '3':
        message += std::to_string(request.sub3);
        break;
      case 'c':
        message += std::to_string(request.code);
        break;
      case 'e':
      case 'i':
        message += idText;
        break;
      case 'm':
        message += custom;
        hasCustom = true;
        break;
      case 'u':
        message += orVisible(UnitText(request), "[Unit]");
        break;
      case 'a':
        message += orVisible(AxisText(request), "[Axis]");
        break;
      case 'd':
        message += orVisible(DeviceText(request, orVisible(request.unitName, "[UnitName]")), "[Unit:Axis]");
        break;
      default:
        break;
    }
  }
  if (!hasCustom) message += custom;
  return message;
}

/// Tells what the field `text` of a request holds.
enum class RequestText {
  none,  ///< nothing
  /// The custom text, which whoever raises the error adds to the message. Even an empty custom text adds a
  /// line to the message of an unregistered error.
  custom,
  pattern  ///< the template of the message, because the request is itself an entry of the registry
};

/// Returns the message of an error for which no entry fits: its unit, its numbers and its custom text, each
/// on a line of its own. '|' stands for a line break. Sub-codes of 0 are left out. `kind` tells whether there
/// is a custom text, and even an empty one gets its line.
std::string Unregistered(const TWFerrorDef& request, RequestText kind) {
  std::string message = DeviceText(request, request.unitName);
  if (!message.empty()) message += '|';
  message += fmt::format("Error #{}", request.code);
  for (const int subCode : {request.sub1, request.sub2, request.sub3}) {
    if (subCode != 0) message += fmt::format(",{}", subCode);
  }
  if (kind == RequestText::custom) message += '|' + request.text;
  return message;
}

/// Returns the event that the error `request` leads to when it is raised, with its message and flags. `entry`
/// is the entry of the registry that gives the message, or null when none fits. `kind` tells what
/// `request.text` holds. RequestText::pattern is only for the list of all errors (DescribeErrors), which
/// shows the entries themselves: there `request` is the entry, and its text is the template of the message.
TWFerrorEvent MakeEvent(const TWFerrorDef& request, const TWFerrorDef* entry, RequestText kind) {
  TWFerrorEvent event{request, {}};
  // A negative code tells why an account was refused. Such codes have fixed texts outside the registry.
  if (request.code < 0) {
    event.text = AccountMessage(request.code);
    event.flags = errorContinueButton;
    return event;
  }
  const unsigned entryFlags = entry ? entry->flags : 0;
  // The request or the entry can ask for hexadecimal sub-codes. All other flags come from the entry alone.
  const bool hexSubCodes = ((request.flags | entryFlags) & errorHexSubCodes) != 0;
  event.idText = IdText(request, hexSubCodes);
  // With RequestText::pattern the entry itself is described. A unit or axis that it does not name, and the
  // custom text, then appear as placeholders such as "[Unit]".
  event.text = entry ? Expand(entry->text, request, event.idText, kind == RequestText::pattern)
                     : Unregistered(request, kind);
  event.flags = entryFlags;
  return event;
}

/// Returns the machine's name in a form that can be a part of a file's name. Each control character becomes
/// '_', and so does each character that a USB stick does not take in the name of a file.
std::string ForFileName(std::string name) {
  for (char& c : name) {
    if (static_cast<unsigned char>(c) < ' ' || std::string_view("/\\:*?\"<>|").find(c) != std::string::npos) {
      c = '_';
    }
  }
  return name;
}

}  // namespace

const TWFerrorUnit* const TWFerrorUnit::any = &anyUnit;

void TWFerrors::RegisterText(TWFerrorDef entry) {
  auto added = std::make_shared<const TWFerrorDef>(std::move(entry));
  const std::array key{added->unit, added->axis, added->code, added->sub1, added->sub2, added->sub3};
  const std::scoped_lock lock(mutex_);
  const auto [place, isNew] = places_.try_emplace(key, entries_.size());
  if (isNew) {
    entries_.push_back(std::move(added));
  } else {
    // The old entry gets into `added`, so it is freed only after the lock is released.
    entries_[place->second].swap(added);
  }
}

TWFerrors::Entry TWFerrors::Find(const TWFerrorDef& request) const {
  const std::scoped_lock lock(mutex_);
  const Entry* best = nullptr;
  int bestFit = 0;
  for (const Entry& entry : entries_) {
    if (entry->code != request.code) continue;
    const int fit = Fit(*entry, request);
    // Of entries that fit equally well, the one that was registered first counts. A driver that has a
    // general text registers it before its other texts.
    if (fit <= bestFit) continue;
    best = &entry;
    bestFit = fit;
  }
  return best ? *best : nullptr;
}

std::unique_ptr<TWFerrorEvent> TWFerrors::BuildErrorEvent(const TWFerrorDef& request, bool describe) const {
  // With `describe` the request is itself an entry, so its own text is the template.
  if (describe) return std::make_unique<TWFerrorEvent>(MakeEvent(request, &request, RequestText::pattern));
  const RequestText kind = request.text.empty() ? RequestText::none : RequestText::custom;
  return std::make_unique<TWFerrorEvent>(MakeEvent(request, Find(request).get(), kind));
}

TWFerrorEvent TWFerrors::DescribeError(int code, int sub1, int sub2, int sub3, std::string_view text) const {
  TWFerrorDef request;
  request.code = code;
  request.sub1 = sub1;
  request.sub2 = sub2;
  request.sub3 = sub3;
  request.text = text;
  // `text` counts as a custom text even when it is empty. All that an empty text adds is an empty line at the
  // end of the message of an unregistered error.
  return MakeEvent(request, Find(request).get(), RequestText::custom);
}

bool TWFerrors::RaiseError(int code, int sub1, int sub2, int sub3, std::string_view text) {
  return RaiseEvent(std::make_unique<TWFerrorEvent>(DescribeError(code, sub1, sub2, sub3, text)));
}

bool TWFerrors::RaiseNotice(int code, std::string_view text) {
  auto event = std::make_unique<TWFerrorEvent>(DescribeError(code, 0, 0, 0, text));
  event->flags |= errorNotice;
  return RaiseEvent(std::move(event));
}

bool TWFerrors::RaiseEvent(std::unique_ptr<TWFerrorEvent> event) {
  if (!SetError(*event)) return false;
  TWFpanelPost post;
  post.kind = TWFpanelPost::Kind::error;
  post.error = std::move(event);
  TWFpanelPosts::Post(std::move(post));
  return true;
}

std::string TWFerrors::DescribeErrors(std::string_view lineEnd) const {
  std::vector<Entry> sorted;
  {
    const std::scoped_lock lock(mutex_);
    sorted = entries_;
  }
  std::ranges::stable_sort(sorted, {}, [](const Entry& entry) { return ListOrder(*entry); });
  TWFlogger::Printf(0, "dump_errors(%d entries)", static_cast<int>(sorted.size()));

  std::string list;
  for (const Entry& entry : sorted) {
    const auto event = BuildErrorEvent(*entry, /*describe=*/true);
    list += fmt::format("{:<24} {}{}", event->idText, TheApp->Translate(event->text).text, lineEnd);
  }
  return list;
}

void TWFerrors::DumpErrors() const {
  const std::string path = fmt::format("errors ({}).txt", ForFileName(TheApp->machineName.get()));
  std::string content;
  // Every line of the file ends with "\r\n", also the lines within a message. So each '\n' gets a '\r' here.
  for (const char c : DescribeErrors("\n")) {
    if (c == '\n') content += '\r';
    content += c;
  }
  if (!WriteFilter_ReplaceFile(path, content)) {
    TWFlogger::Printf(0, "Can't write %s", path.c_str());
  }
}

void ERR_RegisterText(const TWFerrorUnit* unit, int axis, int code, int sub1, int sub2, int sub3,
                      std::string_view text, unsigned flags) {
  TWFerrorDef entry;
  if (unit) {
    entry.unit = unit->ErrorUnitId();
    entry.unitName = unit->ErrorUnitName();
    // errorNoAxis and errorAnyAxis are negative, and have no name.
    if (axis >= 0) entry.axisName = unit->ErrorAxisName(axis);
  }
  entry.axis = axis;
  entry.code = code;
  entry.sub1 = sub1;
  entry.sub2 = sub2;
  entry.sub3 = sub3;
  entry.text = text;
  entry.flags = flags;
  TheApp->RegisterText(std::move(entry));
}

TWFerrorEvent ERR_Describe(int code, int sub1, int sub2, int sub3, std::string_view text) {
  return TheApp->DescribeError(code, sub1, sub2, sub3, text);
}
