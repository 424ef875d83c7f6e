#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>

#include "model/words/ink_channels.h"

/// What is kept of one print job. Times are seconds since 1970, 0 = not set.
struct PrintJobRecord {
  enum class Status : std::uint8_t {
    inProgress = 0,
    completed = 1,
    terminatedFromRip = 2,
    terminatedFromPrinter = 3,
    error = 4,
  };
  enum class Direction : std::int8_t { unidirectional = 0, bidirectional = 1, smartBidi = 2 };

  struct Ink {
    std::string waveform, partNumber;
    std::uint8_t colour = 0;
    std::uint8_t softCleanings = 0, normalCleanings = 0, strongCleanings = 0;
    float inkToPrint = 0, inkToClean = 0;  ///< ml
  };

  std::string name, uuid;
  Status status = Status::inProgress;
  std::array<std::int32_t, 3> error{};  ///< the job's first: code and sub-codes
  std::string user;
  std::int32_t printMode = 0;  ///< 0 = an entry for idle time
  Direction direction = Direction::unidirectional;
  std::int32_t printWidth = 0, requestedLength = 0, printedLength = 0;  ///< mm
  std::int64_t startTime = 0, endTime = 0;
  std::string mediaName;
  std::int16_t headGap = 0;  ///< 0.1 mm
  std::uint8_t inkCount = 0, headRows = 0, activeRows = 0;
  std::uint16_t foldDetections = 0, pauseCount = 0;
  std::int32_t pauseTime = 0;   ///< s
  std::int32_t firstEvent = 0;  ///< the record of "events.log" before the job's first
  std::uint16_t eventCount = 0;
  std::string orderNumber;
  std::uint8_t hasFireSettings = 0;
  std::uint8_t fireDensity = 0;  ///< 0 = 100 %, 1 = 75 %, 2 = 50 %, 3 = 25 %
  std::uint8_t firePulses = 0;
  std::uint16_t shadedSize = 0, fireCount = 0, fireDistance = 0;
  std::int32_t mediaCounterAtStart = 0, mediaCounterAtEnd = 0;
  std::array<Ink, inkChannelLimit> inks;

  // As "printjobs6.dat" holds it, which cuts long texts.
  static constexpr std::size_t storedSize = 1024;
  [[nodiscard]] std::string Bytes() const;
  /// The count of inks and their colours are held inside their tables; status and direction may be unknown.
  [[nodiscard]] static PrintJobRecord FromBytes(std::string_view bytes);
};
