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
    terminatedFromRip = 2,      ///< ended by the computer that sends the jobs (the RIP)
    terminatedFromPrinter = 3,  ///< ended at the machine
    error = 4,
  };
  enum class Direction : std::int8_t { unidirectional = 0, bidirectional = 1, smartBidi = 2 };

  /// One ink of the job, and how much of it the job has used.
  struct Ink {
    std::string waveform, partNumber;
    std::uint8_t colour = 0;  ///< a colour code, see inkColourTable
    std::uint8_t softCleanings = 0, normalCleanings = 0, strongCleanings = 0;
    float inkToPrint = 0, inkToClean = 0;  ///< ml
  };

  std::string name, uuid;
  Status status = Status::inProgress;
  std::array<std::int32_t, 3> error{};  ///< the first error of the job: its code and two sub-codes
  std::string user;                     ///< who was logged in when the job began
  std::int32_t printMode = 0;           ///< the code of the print mode; 0 = an entry for idle time
  Direction direction = Direction::unidirectional;
  std::int32_t printWidth = 0, requestedLength = 0, printedLength = 0;  ///< mm
  std::int64_t startTime = 0, endTime = 0;
  std::string mediaName;
  std::int16_t headGap = 0;  ///< the height of the heads above the belt, in 0.1 mm
  /// How many entries of `inks` are in use, how many rows of heads the machine has, and how many of them
  /// print.
  std::uint8_t inkCount = 0, headRows = 0, activeRows = 0;
  std::uint16_t foldDetections = 0, pauseCount = 0;
  std::int32_t pauseTime = 0;  ///< the time of all pauses together, in s
  /// The index of the last record that "events.log" had when the job began. The job's events come after that
  /// record. -1 = the log was empty.
  std::int32_t firstEvent = 0;
  std::uint16_t eventCount = 0;  ///< how many events the job has had
  std::string orderNumber;
  // How the heads were fired. Web pages show these fields only when `hasFireSettings` is not 0. This program
  // never fills them in, so they are 0 in all jobs that it prints, and the pages leave them out.
  std::uint8_t hasFireSettings = 0;
  std::uint8_t fireDensity = 0;  ///< 0 = 100 %, 1 = 75 %, 2 = 50 %, 3 = 25 %
  std::uint8_t firePulses = 0;
  std::uint16_t shadedSize = 0, fireCount = 0, fireDistance = 0;
  std::int32_t mediaCounterAtStart = 0, mediaCounterAtEnd = 0;  ///< m
  std::array<Ink, inkChannelLimit> inks;

  /// The size of a record in "printjobs6.dat", in bytes.
  static constexpr std::size_t storedSize = 1024;
  /// Returns the record as "printjobs6.dat" holds it. Long texts are cut.
  [[nodiscard]] std::string Bytes() const;
  /// Reads a record from these bytes. Limits the count of inks and the colour codes, so that they can be used
  /// as indexes. Does not check the status and the direction, so these may have values without a name.
  [[nodiscard]] static PrintJobRecord FromBytes(std::string_view bytes);
};
