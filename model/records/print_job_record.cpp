#include "model/records/print_job_record.h"

#include <algorithm>

#include "model/inks.h"
#include "model/records/record_fields.h"

namespace {

/// Reads or writes the fields of a record in their order. `fields` is a FieldReader or a FieldWriter. The
/// numbers are the sizes of the texts in bytes.
void JobFields(auto&& fields, auto& job) {
  fields.Text(job.name, 256);
  fields.Text(job.uuid, 40);
  fields.Number(job.status);
  for (auto& code : job.error) fields.Number(code);
  fields.Text(job.user, 32);
  fields.Number(job.printMode);
  fields.Number(job.direction);
  fields.Number(job.printWidth);
  fields.Number(job.requestedLength);
  fields.Number(job.printedLength);
  fields.Number(job.startTime);
  fields.Number(job.endTime);
  fields.Text(job.mediaName, 64);
  fields.Number(job.headGap);
  fields.Number(job.inkCount);
  fields.Number(job.headRows);
  fields.Number(job.activeRows);
  fields.Number(job.foldDetections);
  fields.Number(job.pauseCount);
  fields.Number(job.pauseTime);
  fields.Number(job.firstEvent);
  fields.Number(job.eventCount);
  fields.Text(job.orderNumber, 32);
  fields.Number(job.hasFireSettings);
  fields.Number(job.fireDensity);
  fields.Number(job.firePulses);
  fields.Number(job.shadedSize);
  fields.Number(job.fireCount);
  fields.Number(job.fireDistance);
  fields.Number(job.mediaCounterAtStart);
  fields.Number(job.mediaCounterAtEnd);
  for (auto& ink : job.inks) {
    fields.Text(ink.waveform, 32);
    fields.Text(ink.partNumber, 16);
    fields.Number(ink.colour);
    fields.Number(ink.softCleanings);
    fields.Number(ink.normalCleanings);
    fields.Number(ink.strongCleanings);
    fields.Number(ink.inkToPrint);
    fields.Number(ink.inkToClean);
  }
}

}  // namespace

std::string PrintJobRecord::Bytes() const {
  FieldWriter fields(storedSize);
  JobFields(fields, *this);
  return fields.MarkedBytes();
}

PrintJobRecord PrintJobRecord::FromBytes(std::string_view bytes) {
  PrintJobRecord job;
  JobFields(FieldReader(bytes), job);
  job.inkCount = std::min<std::uint8_t>(job.inkCount, inkChannelLimit);
  for (Ink& ink : job.inks) ink.colour = static_cast<std::uint8_t>(KnownInkColour(ink.colour));
  return job;
}
