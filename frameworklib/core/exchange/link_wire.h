#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "frameworklib/core/parameters/parm.h"

/// What the exchange of shared variables sends over the wire, byte for byte. Numbers are little-endian.

/// Begins every message.
struct TWFlinkHeader {
  enum Type : std::uint8_t {
    done = 0,               ///< the subscription stands; the object is not writable
    linkName = 1,           ///< name follows
    subscribeVariable = 2,  ///< name follows, with type code and write wish
    variableHandle = 3,     ///< the subscription stands; content: the owner's handle for writing
    describeParm = 4,       ///< name follows
    parmDescription = 5,    ///< description follows
    parmHandle = 6,         ///< as variableHandle
    subscribeWidget = 7,    ///< name follows
    widgetHandle = 8,       ///< content: the owner's widget index
    refused = 9,            ///< content: an error code; name follows
    value = 10,             ///< content: the variable's new value
    parmText = 11,          ///< display text of `length` bytes follows
    widgetFlag = 12,
    linkReady = 17,  ///< the client has sent all its subscriptions
  };

  std::uint8_t type = done;
  std::uint8_t flag = 0;
  std::uint16_t length = 0;
  std::uint32_t reserved = 0;
  std::uint64_t handle = 0;  ///< what the receiver calls the object
  std::uint64_t content = 0;
};
static_assert(sizeof(TWFlinkHeader) == 24 && std::endian::native == std::endian::little);

inline constexpr std::uint16_t parmTextSize = 100;

/// Why a subscription is refused.
inline constexpr int errorObjectNotFound = 901;
inline constexpr int errorObjectTypeMismatch = 902;
inline constexpr int errorObjectBadAccess = 903;

/// What follows a header that announces a name or a description.
using TWFlinkPayload = std::array<char, 2080>;

/// The name of a link, or the name by which a peer asks for an object.
struct TWFlinkName {
  static constexpr std::size_t maxLinkLength = 39;
  static constexpr std::size_t maxVariableLength = 39;  ///< type code and size follow
  static constexpr std::size_t maxLength = 41;          ///< of parameters and widgets

  std::string name;
  std::uint8_t typeCode = 0;  ///< of a variable, as is its size; else 0
  std::uint8_t size = 0;
  bool write = false;  ///< the subscriber wants to write the object

  [[nodiscard]] TWFlinkPayload Encode() const;
  [[nodiscard]] static TWFlinkName Decode(const TWFlinkPayload& payload);
};

[[nodiscard]] TWFlinkPayload EncodeDescription(const TWFparm::Description& description);
/// None for a type of value that does not exist.
[[nodiscard]] std::optional<TWFparm::Description> DecodeDescription(const TWFlinkPayload& payload);

/// Text of a peer up to its first zero byte, or to the end of the field.
[[nodiscard]] std::string DecodeLinkText(std::string_view field);
