#include "frameworklib/automation/canopen/can_firmware.h"

#include <fmt/format.h>

#include <memory>
#include <numeric>
#include <optional>
#include <vector>

#include "corelib/boot_protocol.h"
#include "frameworklib/automation/automation.h"
#include "frameworklib/automation/bus/firmware_file.h"
#include "frameworklib/core/log/logger.h"

namespace {

namespace boot = tw::boot;
using plat::CanFrame;
using plat::CanResult;
using Bytes = std::vector<std::uint8_t>;
using Lines = std::vector<std::string>;

constexpr int bitsPerSecond = 500'000;
constexpr std::size_t queueSize = 1000;  // in frames, in each direction

constexpr boot::Limits limits;
constexpr int sendMs = 2'000;  // how long a frame may wait until the interface takes it
/// The pause before the first frame, and after the last one. The disconnect before the update has reset the
/// nodes, unless ACC_BUS::keepNodes is set. So they can boot in the first pause. In the second one the new
/// firmware starts.
constexpr int pauseMs = 5'000;

/// A line of the package begins with a byte in which this bit is set. The other bits are the length of the
/// line with its end, CR LF. A length of 0 ends the data.
constexpr std::uint8_t lineMark = 0x80;
constexpr std::size_t longestLine = lineMark - 1 - 2;  // without the line's end

// The letters with which the boot loader confirms a line and the end of the data, the command that starts the
// new firmware, and its confirmation.
constexpr std::uint8_t lineReceived = 'c';
constexpr std::uint8_t endAccepted = 'o';
constexpr std::uint8_t run = 'R';
constexpr std::uint8_t running = 'r';

/// Opens the computer's CAN interface and starts it. Returns null when that has failed, and logs the reason.
[[nodiscard]] std::unique_ptr<plat::CanPort> VCI3_Open() {
  std::string error;
  if (auto port = plat::CanPort::open(error)) {
    port->size_queues(queueSize, queueSize);
    if (port->set_bit_rate(bitsPerSecond) && port->start()) return port;
    error = port->error_text();
  }
  TWFlogger::Printf(TheBus.LogChannel(), "VCI3_Open: %s", error.c_str());
  return nullptr;
}

/// Makes the interface receive only frames with this identifier. Returns false when the interface does not
/// start again.
[[nodiscard]] bool VCI3_SetFilter(plat::CanPort& port, std::uint32_t id) {
  port.stop();
  port.accept_only(id);
  return port.start();
}

/// Sends a frame with the first 8 of these bytes. Returns false when that has failed.
[[nodiscard]] bool VCI3_SendMessage(plat::CanPort& port, std::uint32_t id,
                                    std::span<const std::uint8_t> bytes) {
  return port.write_within(boot::Frame(id, bytes), sendMs) == CanResult::done;
}

/// Waits for a frame, for `ms` milliseconds at most. With an `ms` of 0 the time is already over, so nothing
/// is read. Returns nothing when no frame has come in time, when frames were lost, or when the bus has a
/// fault. Lost frames are not logged.
[[nodiscard]] std::optional<CanFrame> VCI3_RecvMessage(plat::CanPort& port, int ms) {
  CanFrame frame;
  const CanResult result = ms > 0 ? port.read_within(frame, ms) : CanResult::empty;
  if (result == CanResult::done) return frame;
  if (result != CanResult::overrun) {
    const std::string reason = result == CanResult::empty ? "timeout" : port.error_text();
    TWFlogger::Printf(TheBus.LogChannel(), "VCI3_RecvMessage: %s", reason.c_str());
  }
  return std::nullopt;
}

/// Drops all frames that have arrived so far. Returns false when the interface has failed.
[[nodiscard]] bool DiscardReceived(plat::CanPort& port) {
  CanFrame frame;
  CanResult result = CanResult::done;
  while (result != CanResult::empty && result != CanResult::error) result = port.read(frame);
  return result == CanResult::empty;
}

/// Asks the node's running firmware to start the boot loader. Returns VCI3_REFUSED when the firmware answers
/// anything else than a confirmation.
[[nodiscard]] int RequestBootLoader(plat::CanPort& port, std::uint32_t node) {
  if (!VCI3_SetFilter(port, boot::fromFirmware + node)) return VCI3_FAILED;
  if (!VCI3_SendMessage(port, boot::toFirmware + node, boot::request)) return VCI3_FAILED;
  const auto answer = VCI3_RecvMessage(port, limits.confirmation);
  if (!answer) return VCI3_FAILED;
  return boot::ConfirmsRequest(*answer) ? VCI3_DONE : VCI3_REFUSED;
}

/// Talks with a node's boot loader, one step after the other. Each step returns false when it has failed. No
/// further step can follow then.
class LoaderTalk {
 public:
  LoaderTalk(plat::CanPort& port, std::uint32_t node) : port_(port), node_(node) {}

  /// Waits until the boot loader runs, and prepares it for the data. The boot loader greets. It gets the
  /// greeting and the mode back, repeats the mode, and at last tells that it is ready.
  [[nodiscard]] bool Greet() {
    return VCI3_SetFilter(port_, boot::fromLoader + node_) && AwaitGreeting() && Send(boot::greeting) &&
           Send(boot::mode) && Expect({boot::mode}) && Expect({boot::ready}, limits.ready);
  }

  /// Sends one line of the package.
  [[nodiscard]] bool SendLine(const std::string& line) {
    const std::string text = line + "\r\n";
    // The first byte is the mark with the length. The text takes the place of all other bytes.
    Bytes bytes(1 + text.size(), static_cast<std::uint8_t>(lineMark + text.size()));
    std::ranges::copy(text, bytes.begin() + 1);
    return SendSummed(bytes, lineReceived);
  }

  /// Sends the end of the data. It tells the boot loader how many lines there were.
  [[nodiscard]] bool SendEnd(std::size_t lineCount) {
    Bytes bytes{lineMark};
    for (const int shift : {0, 8, 16, 24}) bytes.push_back(static_cast<std::uint8_t>(lineCount >> shift));
    return SendSummed(bytes, endAccepted);
  }

  /// Has the boot loader start the new firmware.
  [[nodiscard]] bool RunFirmware() { return Send(run) && Expect({running}); }

 private:
  /// Waits for the boot loader's greeting, and skips all other frames.
  [[nodiscard]] bool AwaitGreeting() {
    const boot::Deadline deadline(limits.greeting);
    while (const auto frame = VCI3_RecvMessage(port_, deadline.MsLeft())) {
      if (boot::BeginsWith(*frame, {boot::greeting})) return true;
    }
    return false;
  }

  /// Sends a command of one letter.
  [[nodiscard]] bool Send(std::uint8_t command) {
    return VCI3_SendMessage(port_, boot::toLoader + node_, {&command, 1});
  }

  /// Sends bytes of the package, in as many frames as they need. The boot loader then answers with `receipt`
  /// and the lowest byte of the sum of all bytes that it got in this way since the first line.
  [[nodiscard]] bool SendSummed(std::span<const std::uint8_t> bytes, std::uint8_t receipt) {
    sum_ = static_cast<std::uint8_t>(std::accumulate(bytes.begin(), bytes.end(), unsigned{sum_}));
    for (std::size_t sent = 0; sent < bytes.size(); sent += sizeof(CanFrame::data)) {
      if (!VCI3_SendMessage(port_, boot::toLoader + node_, bytes.subspan(sent))) return false;
    }
    return Expect({receipt, sum_});
  }

  /// Waits for the next frame, for `ms` at most. Returns true when it begins with these bytes.
  [[nodiscard]] bool Expect(std::initializer_list<std::uint8_t> bytes, int ms = limits.answer) {
    const auto answer = VCI3_RecvMessage(port_, ms);
    return answer && boot::BeginsWith(*answer, bytes);
  }

  plat::CanPort& port_;
  const std::uint32_t node_;
  std::uint8_t sum_ = 0;  ///< the lowest byte of the sum of all that SendSummed has sent
};

/// Sends the lines of a package to the node and starts the new firmware. Returns the result of
/// VCI3_UpdateFirmware.
[[nodiscard]] int VCI3_Download(plat::CanPort& port, std::string_view name, std::uint32_t node,
                                const Lines& lines, bool requestBootLoader) {
  TWFauto_SetProgressText(fmt::format("Updating {}...", name));
  // A program that ends stops the update only here, while the node still has its firmware. Later the node
  // would be left without any.
  if (TheBus.stopRequest.wait(pauseMs) || !DiscardReceived(port)) return VCI3_FAILED;
  if (requestBootLoader) {
    if (const int result = RequestBootLoader(port, node); result != VCI3_DONE) return result;
  }

  LoaderTalk loader(port, node);
  if (!loader.Greet()) return VCI3_FAILED;
  std::size_t sent = 0;
  for (const std::string& line : lines) {
    if (!loader.SendLine(line)) return VCI3_FAILED;
    TWFauto_SetProgressText(fmt::format("Updating {}... {}%", name, 100 * ++sent / lines.size()));
  }
  return loader.SendEnd(lines.size()) && loader.RunFirmware() ? VCI3_DONE : VCI3_FAILED;
}

}  // namespace

bool VCI3_CanSend(const std::string& path) {
  return ACC_ReadFirmware(path, longestLine, TheBus.LogChannel()).has_value();
}

int VCI3_UpdateFirmware(std::string_view name, int node, const std::string& path, bool requestBootLoader) {
  const auto lines = ACC_ReadFirmware(path, longestLine, TheBus.LogChannel());
  if (!lines) return VCI3_FAILED;
  auto port = VCI3_Open();
  if (!port) return VCI3_FAILED;
  const int result = VCI3_Download(*port, name, static_cast<std::uint32_t>(node), *lines, requestBootLoader);
  // The interface is free before the pause begins.
  port.reset();
  if (result == VCI3_DONE) TheBus.stopRequest.wait(pauseMs);
  return result;
}
