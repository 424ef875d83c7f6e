/*
 * Fetches the error or warning text of a part, and writes such a text into the unit's answer.
 */
#include "drivers/units/composite_driver.h"

std::string CompositeDriver::MessageOf(TWFdrv& part, std::string_view question) {
  return question == infoErrorMessage ? TWFdrv_ErrorText(&part) : TWFdrv_WarningText(&part);
}

std::string CompositeDriver::NamedMessageOf(TWFdrv& part, std::string_view question) {
  const std::string text = MessageOf(part, question);
  // The name alone would make Tell return true for a part without a message.
  return text.empty() ? text : part.Name() + ": " + text;
}

bool CompositeDriver::Tell(TWFanswer& answer, std::string_view text) {
  answer.Set({text});
  return !text.empty();
}
