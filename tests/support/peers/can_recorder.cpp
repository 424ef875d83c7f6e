/*
 * Turns CAN traffic into text and back, records it from a shared port, and has tshark decode it as
 * CANopen. Frames() drains the port into a growing list, and Texts() passes that list through
 * CanText. DecodeAsCanopen builds a capture file in memory, feeds it to tshark's standard input,
 * and pairs the output lines with the frames by their number.
 */
#include "support/peers/can_recorder.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <sstream>

#include "platform/processes/process.h"

namespace {

/// Highest byte first, as identifiers must be; readers of a capture file take its own numbers in either
/// order.
void Append(std::string& file, std::initializer_list<std::uint32_t> numbers) {
  for (const std::uint32_t number : numbers) {
    // The cast keeps the low eight bits of each shifted value: 0x00020004 is written as 00 02 00
    // 04.
    for (const int shift : {24, 16, 8, 0}) file += static_cast<char>(number >> shift);
  }
}

std::string PcapFile(const std::vector<plat::CanFrame>& frames) {
  // A record's 16 bytes are four of identifier, four of length and padding, and eight of data, so
  // the whole data array goes in even for a shorter frame.
  constexpr std::uint32_t magic = 0xa1b2c3d4, version = 0x0002'0004, linkTypeSocketCan = 227, recordSize = 16;
  constexpr std::uint32_t extended = 0x8000'0000, remote = 0x4000'0000;
  std::string file;
  Append(file, {magic, version, 0, 0, recordSize, linkTypeSocketCan});
  // Frames carry no time here, so they get the seconds 1, 2, 3 and so on, which keeps their order.
  std::uint32_t second = 0;
  for (const plat::CanFrame& frame : frames) {
    const std::uint32_t id = frame.id | (frame.extended ? extended : 0) | (frame.remote ? remote : 0);
    // The shift puts the length into the first of its four bytes: a size of 8 becomes 08 00 00 00.
    Append(file, {++second, 0, recordSize, recordSize, id, std::uint32_t{frame.size} << 24});
    file.append(frame.data.begin(), frame.data.end());
  }
  return file;
}

}  // namespace

std::string CanText(const plat::CanFrame& frame) {
  char part[4];
  // The mask limits the text to three digits, which with the terminator just fill `part`. An
  // extended identifier shows only its low 11 bits.
  std::snprintf(part, sizeof part, "%03x", frame.id & 0x7ff);
  std::string result = std::string(part) + '#' + (frame.remote ? "R" : "");
  for (std::size_t i = 0; i < frame.size && !frame.remote; ++i) {
    std::snprintf(part, sizeof part, "%02x", frame.data[i]);
    result += part;
  }
  return result;
}

// std::stoul stops at the '#', which the text must have. "181#0102" gives identifier 0x181 and the
// pairs at 4 and 6; in "181#R" no pair is left, so the size stays 0.
plat::CanFrame ParseCanFrame(const std::string& text) {
  plat::CanFrame frame{.id = static_cast<std::uint32_t>(std::stoul(text, nullptr, 16))};
  frame.remote = text.ends_with('R');
  for (std::size_t i = text.find('#') + 1; i + 1 < text.size(); i += 2) {
    frame.data[frame.size++] = static_cast<std::uint8_t>(std::stoul(text.substr(i, 2), nullptr, 16));
  }
  return frame;
}

CanRecorder::CanRecorder() : port_(plat::CanPort::open_or_throw(plat::CanPort::Access::shared)) {
  port_->size_queues(100'000, 1);
  EXPECT_TRUE(port_->start());
}

const std::vector<plat::CanFrame>& CanRecorder::Frames() {
  plat::CanFrame frame;
  // An overrun means that frames were lost, so it fails the test, but a frame that came with that
  // result is still kept.
  for (plat::CanResult result; (result = port_->read(frame)) != plat::CanResult::empty;) {
    EXPECT_NE(result, plat::CanResult::overrun);
    if (plat::has_frame(result)) frames_.push_back(frame);
  }
  return frames_;
}

std::vector<std::string> CanRecorder::Texts() {
  std::vector<std::string> texts;
  for (const plat::CanFrame& frame : Frames()) texts.push_back(CanText(frame));
  return texts;
}

std::vector<std::string> DecodeAsCanopen(const std::vector<plat::CanFrame>& frames) {
  std::vector<std::string> command = {"tshark", "-n",    "-r", "-", "-d", "can.subdissector,canopen",
                                      "-T",     "fields"};
  // The first tells its lines from its warnings; the next two are empty for a sound frame.
  for (const char* field : {"frame.number", "_ws.malformed", "_ws.expert", "_ws.col.Info",
                            "canopen.sdo.main_idx", "canopen.sdo.sub_idx", "canopen.sdo.data.bytes",
                            "canopen.sdo.abort_code", "canopen.pdo.data.bytes", "canopen.em.err_code"}) {
    command.insert(command.end(), {"-e", field});
  }
  std::string output;
  plat::RunOptions options;
  options.input = PcapFile(frames);
  options.output = [&](char c) { output += c; };
  EXPECT_TRUE(plat::run(command, options).succeeded()) << "tshark: " << output;

  std::vector<std::string> decoded;
  std::istringstream lines(output);
  for (std::string line; decoded.size() < frames.size() && std::getline(lines, line);) {
    const std::string number = std::to_string(decoded.size() + 1) + '\t';
    // Warnings share the output with the decoded lines, so whatever does not begin with the next
    // expected number and a tab is passed over.
    if (!line.starts_with(number)) continue;
    const std::string frame = CanText(frames[decoded.size()]);
    EXPECT_TRUE(line.starts_with(number + "\t\t")) << frame << " is faulty: " << line;
    std::string text = frame.substr(0, frame.find('#'));
    std::istringstream words(line.substr(number.size()));
    // Reading word by word drops the tabs of empty fields and joins the rest with single spaces.
    for (std::string word; words >> word;) text += ' ' + word;
    decoded.push_back(text);
  }
  EXPECT_EQ(decoded.size(), frames.size()) << output;
  return decoded;
}
