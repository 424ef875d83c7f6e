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

constexpr boot::Limits limits;  // how long the program waits for each message of the node
constexpr int sendMs = 2'000;   // how long a frame may wait until the interface takes it
/// The milliseconds for which an update pauses before its first frame, and again after its last one. The
/// disconnect before the update has reset the nodes, unless ACC_BUS::keepNodes is set, so they boot in the
/// first pause. In the second pause the new firmware starts.
constexpr int pauseMs = 5'000;

/// One more byte is sent before each line of the package. In that byte this bit is set, and the other bits
/// are the length of the line with its end, CR LF. A length of 0 tells the boot loader that all lines were
/// sent.
constexpr std::uint8_t lineMark = 0x80;
/// The most characters in a line of the package. The length has only the bits below the mark, so it is 127 at
/// most, and CR LF takes 2 of these.
constexpr std::size_t longestLine = lineMark - 1 - 2;

// The program and the boot loader exchange these letters after their greeting.
constexpr std::uint8_t lineReceived = 'c';  // the boot loader has received a line
constexpr std::uint8_t endAccepted = 'o';   // the boot loader has received the end of the data
constexpr std::uint8_t run = 'R';           // the program's command to start the new firmware
constexpr std::uint8_t running = 'r';       // the boot loader's answer to `run`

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

/// Makes the interface receive only frames with this identifier. The function stops and starts the interface
/// for that, so the frames that have arrived before are dropped. Returns false when the interface does not
/// start again.
[[nodiscard]] bool VCI3_SetFilter(plat::CanPort& port, std::uint32_t id) {
  port.stop();
  port.accept_only(id);
  return port.start();
}

/// Sends a frame with the first 8 of these bytes, or with all if they are fewer. Returns false when that has
/// failed.
[[nodiscard]] bool VCI3_SendMessage(plat::CanPort& port, std::uint32_t id,
                                    std::span<const std::uint8_t> bytes) {
  return port.write_within(boot::Frame(id, bytes), sendMs) == CanResult::done;
}

/// Waits for a frame, for `ms` milliseconds at most. With an `ms` of 0 the caller's time is already over, so
/// nothing is read. Returns nothing when no frame has come in time, when frames were lost, or when the bus
/// has a fault. The reason is logged, except for lost frames, because the port has no text for these.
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

/// Drops all frames that have arrived so far. Lost frames don't matter here. Returns false when the interface
/// has failed.
[[nodiscard]] bool DiscardReceived(plat::CanPort& port) {
  CanFrame frame;
  CanResult result = CanResult::done;
  while (result != CanResult::empty && result != CanResult::error) result = port.read(frame);
  return result == CanResult::empty;
}

/// Asks the node's running firmware to start the boot loader. Returns VCI3_REFUSED when the firmware answers
/// anything else than a confirmation. Without an answer the result is VCI3_FAILED, because it is not known
/// then whether the firmware still runs.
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

  /// Waits until the boot loader runs, and prepares it for the data. The boot loader greets first. The
  /// program answers with the greeting and the letter `mode`. The boot loader then repeats `mode`, and at
  /// last tells that it is ready.
  [[nodiscard]] bool Greet() {
    return VCI3_SetFilter(port_, boot::fromLoader + node_) && AwaitGreeting() && Send(boot::greeting) &&
           Send(boot::mode) && Expect({boot::mode}) && Expect({boot::ready}, limits.ready);
  }

  /// Sends one line of the package.
  [[nodiscard]] bool SendLine(const std::string& line) {
    const std::string text = line + "\r\n";
    // The boot loader expects one more byte before the text: the bit `lineMark`, with the length of the text
    // in the bits below. At first all bytes get this value. Then the text replaces all but the first.
    Bytes bytes(1 + text.size(), static_cast<std::uint8_t>(lineMark + text.size()));
    std::ranges::copy(text, bytes.begin() + 1);
    return SendSummed(bytes, lineReceived);
  }

  /// Tells the boot loader that all lines were sent, and how many there were. The number has 4 bytes, the
  /// lowest first.
  [[nodiscard]] bool SendEnd(std::size_t lineCount) {
    Bytes bytes{lineMark};  // the length 0, which stands for the end
    for (const int shift : {0, 8, 16, 24}) bytes.push_back(static_cast<std::uint8_t>(lineCount >> shift));
    return SendSummed(bytes, endAccepted);
  }

  /// Makes the boot loader start the new firmware.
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

  /// Sends bytes of the package, in as many frames as they need. The boot loader has to answer with `receipt`
  /// and a checksum. The checksum is the lowest byte of the sum of all bytes that this function has sent
  /// since the first line.
  [[nodiscard]] bool SendSummed(std::span<const std::uint8_t> bytes, std::uint8_t receipt) {
    sum_ = static_cast<std::uint8_t>(std::accumulate(bytes.begin(), bytes.end(), unsigned{sum_}));
    for (std::size_t sent = 0; sent < bytes.size(); sent += sizeof(CanFrame::data)) {
      // Of the bytes that are left, VCI3_SendMessage sends only as many as a frame holds.
      if (!VCI3_SendMessage(port_, boot::toLoader + node_, bytes.subspan(sent))) return false;
    }
    return Expect({receipt, sum_});
  }

  /// Waits for the next frame, for `ms` milliseconds at most. Returns true when the frame begins with these
  /// bytes.
  [[nodiscard]] bool Expect(std::initializer_list<std::uint8_t> bytes, int ms = limits.answer) {
    const auto answer = VCI3_RecvMessage(port_, ms);
    return answer && boot::BeginsWith(*answer, bytes);
  }

  plat::CanPort& port_;
  const std::uint32_t node_;
  std::uint8_t sum_ = 0;  ///< the lowest byte of the sum of all bytes that SendSummed has sent
};

/// Sends the lines of a firmware package to the node and starts the new firmware. With `requestBootLoader`
/// the node's old firmware is first asked to start the boot loader. Returns VCI3_REFUSED when the old
/// firmware refuses that, and otherwise VCI3_DONE or VCI3_FAILED.
[[nodiscard]] int VCI3_Download(plat::CanPort& port, std::string_view name, std::uint32_t node,
                                const Lines& lines, bool requestBootLoader) {
  TWFauto_SetProgressText(fmt::format("Updating {}...", name));
  // The node may still be booting, so it gets some seconds. A program that is about to end gives the update
  // up only here, before anything is sent to the node. Later the node could be left without firmware. The
  // frames that have arrived by now don't matter, but an interface that has failed is noticed while they are
  // read.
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
  // The new firmware gets a pause in which to start. The interface is not needed for that, so it is freed
  // before. A program that is about to end cuts the pause short.
  port.reset();
  if (result == VCI3_DONE) TheBus.stopRequest.wait(pauseMs);
  return result;
}
