#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/core/parameters/parm.h"

// The messages that two programs of a machine exchange about their shared objects, which are variables,
// parameters and widgets. Each byte of a message has its fixed place. The lowest byte of a number comes
// first.

/// The header with which every message begins.
struct TWFlinkHeader {
  /// The types of message. The owner is the program that offers an object, and the subscriber is the program
  /// that asks for the object. A name or a description follows the header as a TWFlinkPayload.
  enum Type : std::uint8_t {
    done = 0,               ///< from the owner: subscribed, but the subscriber can't change the object
    linkName = 1,           ///< from the subscriber: its own name follows
    subscribeVariable = 2,  ///< from the subscriber: asks for the variable whose name follows
    variableHandle = 3,     ///< from the owner: subscribed. `content` is the handle to send changes to.
    describeParm = 4,       ///< from the subscriber: asks for the parameter whose name follows
    parmDescription = 5,    ///< from the owner: the description of the parameter follows
    parmHandle = 6,         ///< from the owner: the same as variableHandle, for a parameter
    subscribeWidget = 7,    ///< from the subscriber: asks for the widget whose name follows
    widgetHandle = 8,       ///< from the owner: the same as variableHandle, for a widget
    refused = 9,            ///< from the owner: `content` is the error code. The name follows again.
    value = 10,             ///< from both: `content` is the new value of a variable
    parmText = 11,          ///< from both: the new text of a parameter follows, as the panel shows it
    widgetFlag = 12,        ///< from both: a widget was pressed (`flag` is 1) or released (0)
    linkReady = 17,         ///< from the subscriber: it has asked for all that it wants
  };

  std::uint8_t type = done;
  std::uint8_t flag = 0;
  std::uint16_t length = 0;  ///< the bytes of text after the header of a parmText message (see parmTextSize)
  std::uint32_t reserved = 0;
  std::uint64_t handle = 0;  ///< the number by which the receiver knows the object
  std::uint64_t content = 0;
};
static_assert(sizeof(TWFlinkHeader) == 24 && std::endian::native == std::endian::little);

/// The length of the text in a `parmText` message, in bytes. A shorter text is filled up with zeros.
inline constexpr std::uint16_t parmTextSize = 100;

/// The codes that tell a subscriber why its request is refused. Nothing in the program raises them as errors.
inline constexpr int errorObjectNotFound = 901;
inline constexpr int errorObjectTypeMismatch = 902;
inline constexpr int errorObjectBadAccess = 903;

/// The name or the description that follows the header in some types of message.
using TWFlinkPayload = std::array<char, 2080>;

/// A name as it goes over the wire. It is the name of a link, or of the object that a subscriber asks for.
struct TWFlinkName {
  // The longest names, in bytes. A variable's name has less room than that of a parameter or widget, because
  // the type code and size of the variable's value stand behind the name.
  static constexpr std::size_t maxLinkLength = 39;      ///< TWFlink cuts a link's name to this length
  static constexpr std::size_t maxVariableLength = 39;  ///< for variables
  static constexpr std::size_t maxLength = 41;          ///< for parameters and widgets

  std::string name;
  // Type code (TWFtypeCode) and size in bytes of a variable's value. For any other name both must be 0 when
  // Encode is called, and the two numbers that Decode returns have no meaning.
  std::uint8_t typeCode = 0;
  std::uint8_t size = 0;
  bool write = false;  ///< the subscriber wants to change the object

  /// Returns the name as it is sent to a peer, together with `typeCode`, `size` and `write`.
  /// `write` tells the peer that the sender wants to change the object of this name.
  [[nodiscard]] TWFlinkPayload Encode() const;
  /// Returns the name that a peer has sent in this form.
  [[nodiscard]] static TWFlinkName Decode(const TWFlinkPayload& payload);
};

/// Returns the description of a parameter as it goes over the wire. When there is no room for all choices,
/// the last ones are missing.
[[nodiscard]] TWFlinkPayload EncodeDescription(const TWFparm::Description& description);
/// Returns the description that has come over the wire, or nothing when it names a type of value that does
/// not exist.
[[nodiscard]] std::optional<TWFparm::Description> DecodeDescription(const TWFlinkPayload& payload);

/// Returns the text of a peer up to its first zero byte. Without a zero byte the text fills the whole field.
[[nodiscard]] std::string DecodeLinkText(std::string_view field);
