#include "frameworklib/core/exchange/link_wire.h"

#include <cstring>

#include "platform/text.h"

namespace {

/// The place of something in a payload, in bytes.
struct Field {
  std::size_t offset;
  std::size_t size;
};

// The places, in bytes, of what stands behind the name of an object. Only a variable has a type code and a
// size. The longer name of a parameter or widget may use these two places as well.
constexpr std::size_t typeCodeOffset = 40;
constexpr std::size_t sizeOffset = 41;
constexpr std::size_t writeOffset = 42;

// The places of what stands in a parameter's description. The first byte is the type of the parameter's
// value.
constexpr Field formatField{1, 47};
constexpr Field minField{48, 8};
constexpr Field defaultField{56, 8};
constexpr Field maxField{64, 8};
constexpr Field valueField{72, 8};
constexpr Field defaultTextField{80, 64};
constexpr Field displayTextField{144, 64};
constexpr Field excludedField{208, 64};  // the characters that the operator cannot type
constexpr Field choicesField{272, 1808};

/// Writes the text into the field, cut so that a zero byte is left at its end. The field must be zero before.
void PutText(TWFlinkPayload& payload, Field field, std::string_view text) {
  const std::string fitting = plat::any_from_utf8(text, field.size - 1);
  std::memcpy(payload.data() + field.offset, fitting.data(), fitting.size());
}

std::string GetText(const TWFlinkPayload& payload, Field field) {
  return DecodeLinkText({payload.data() + field.offset, field.size});
}

void PutNumber(TWFlinkPayload& payload, Field field, double number) {
  std::memcpy(payload.data() + field.offset, &number, sizeof number);
}

double GetNumber(const TWFlinkPayload& payload, Field field) {
  double number;
  std::memcpy(&number, payload.data() + field.offset, sizeof number);
  return number;
}

}  // namespace

std::string DecodeLinkText(std::string_view field) {
  return plat::utf8_from_any(field.substr(0, field.find('\0')));
}

TWFlinkPayload TWFlinkName::Encode() const {
  TWFlinkPayload payload{};
  payload[typeCodeOffset] = static_cast<char>(typeCode);
  payload[sizeOffset] = static_cast<char>(size);
  payload[writeOffset] = write ? 1 : 0;
  // The type code is 0 for the name of a parameter or widget. Such a name may be longer, and then covers the
  // places of type code and size, which mean nothing for it. So the name is written last.
  const std::size_t longest = typeCode == 0 ? maxLength : maxVariableLength;
  PutText(payload, {0, longest + 1}, name);  // one byte more, for the zero byte at the end
  return payload;
}

TWFlinkName TWFlinkName::Decode(const TWFlinkPayload& payload) {
  // The name goes up to the first zero byte of the payload. A long name of a parameter or widget covers the
  // places of type code and size, so these two numbers have a meaning only for a variable.
  return {.name = GetText(payload, {0, payload.size()}),
          .typeCode = static_cast<std::uint8_t>(payload[typeCodeOffset]),
          .size = static_cast<std::uint8_t>(payload[sizeOffset]),
          .write = payload[writeOffset] != 0};
}

TWFlinkPayload EncodeDescription(const TWFparm::Description& description) {
  TWFlinkPayload payload{};
  payload[0] = static_cast<char>(description.type);
  PutText(payload, formatField, description.format);
  PutNumber(payload, minField, description.min);
  PutNumber(payload, defaultField, description.defaultValue);
  PutNumber(payload, maxField, description.max);
  PutNumber(payload, valueField, description.value);
  PutText(payload, defaultTextField, description.defaultText);
  PutText(payload, displayTextField, description.displayText);
  PutText(payload, excludedField, description.excluded);

  Field rest = choicesField;
  for (const std::string& choice : description.choices) {
    const std::size_t size = plat::any_from_utf8(choice).size() + 1;
    // An empty text marks the end of the choices, so one byte has to stay free behind the last one. For the
    // same reason the peer does not read the choices that stand behind an empty one.
    if (size + 1 > rest.size) break;
    PutText(payload, rest, choice);
    rest.offset += size;
    rest.size -= size;
  }
  return payload;
}

std::optional<TWFparm::Description> DecodeDescription(const TWFlinkPayload& payload) {
  // `int8` is the first type of value, and `date` the last.
  if (payload[0] < TWFparm::int8 || payload[0] > TWFparm::date) return std::nullopt;

  TWFparm::Description description{.type = static_cast<TWFparm::Type>(payload[0]),
                                   .format = GetText(payload, formatField),
                                   .min = GetNumber(payload, minField),
                                   .defaultValue = GetNumber(payload, defaultField),
                                   .max = GetNumber(payload, maxField),
                                   .value = GetNumber(payload, valueField),
                                   .defaultText = GetText(payload, defaultTextField),
                                   .displayText = GetText(payload, displayTextField),
                                   .excluded = GetText(payload, excludedField),
                                   .choices = {}};
  // The choices stand one behind the other, each with a zero byte at its end. They end at an empty text, or
  // at the end of the field.
  std::string_view rest(payload.data() + choicesField.offset, choicesField.size);
  while (!rest.empty() && rest.front() != '\0') {
    description.choices.push_back(DecodeLinkText(rest));
    const std::size_t end = rest.find('\0');
    rest.remove_prefix(end == rest.npos ? rest.size() : end + 1);
  }
  return description;
}
