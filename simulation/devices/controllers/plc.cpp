#include "simulation/devices/controllers/plc.h"

#include <chrono>
#include <stdexcept>
#include <thread>
#include <utility>

#include "platform/clock.h"
#include "platform/settings.h"
#include "simulation/bus/connection.h"
#include "simulation/bus/pace.h"

namespace sim {

namespace {

constexpr int modbus_port = 502;

// Where the parts of a Modbus frame begin. The parts are: transaction (2 bytes), protocol (2), length of the
// rest (2), unit (1), function (1), data. The rest begins with the unit.
constexpr std::size_t protocol_at = 2, length_at = 4, unit_at = 6, function_at = 7;
constexpr std::size_t shortest_rest = 2, longest_rest = 254;  // in bytes

/// When no master has written the first output for this long, all outputs of the PLC count as 0.
constexpr std::int64_t longest_silence = 3 * plat::ticks_per_second;

enum Function : std::uint8_t { read_registers = 3, write_register = 6, write_registers = 16 };
enum Exception : std::uint8_t { illegal_function = 1, illegal_address = 2, illegal_value = 3 };
constexpr int most_read = 125, most_written = 123;  // registers in one request

/// An I/O module of the PLC. A digital module has its channels in the bits of one register. An analog module
/// has a register for each channel.
struct Module {
  int number = 0, first_register = 0, channels = 0;
};
constexpr Module digital_inputs[] = {{0, 0, 9}, {1, 3, 16}};
constexpr Module analog_inputs[] = {{0, 1, 2}, {3, 4, 4}, {4, 8, 4}};
/// The first register of the outputs. By writing it, the master shows that it lives.
constexpr int first_output = 100;
constexpr Module digital_outputs[] = {{0, 100, 8}, {2, 103, 16}};
constexpr Module analog_outputs[] = {{0, 101, 2}, {5, 104, 4}, {6, 108, 4}};

/// Returns the first register of a module. Throws std::out_of_range when the PLC has no such module or
/// channel.
[[nodiscard]] int first_register(std::span<const Module> modules, int number, int channel) {
  for (const Module& module : modules) {
    if (module.number == number && channel >= 1 && channel <= module.channels) return module.first_register;
  }
  throw std::out_of_range("the PLC has no such channel");
}

/// Returns the number at `offset`. All numbers of Modbus have their high byte first.
[[nodiscard]] std::uint16_t word_at(std::span<const std::uint8_t> bytes, std::size_t offset) {
  return static_cast<std::uint16_t>(bytes[offset] << 8 | bytes[offset + 1]);
}

void append_word(Bytes& bytes, std::size_t word) {
  bytes.push_back(static_cast<std::uint8_t>(word >> 8));
  bytes.push_back(static_cast<std::uint8_t>(word));
}

}  // namespace

Plc::Plc(int node, int net) : node_(node), net_(net), scan_ms_(pace().scan) {}

Plc::~Plc() {
  power_off();
}

std::string Plc::address() const {
  return plat::host_address("2.1." + std::to_string(net_) + "." + std::to_string(node_));
}

bool Plc::power_on() {
  power_off();
  const auto listener = listen(address(), modbus_port);
  if (!listener) return false;
  is_off_.reset();
  const std::scoped_lock lock(mutex_);
  listener_ = listener;
  thread_ = plat::Thread("sim plc", plat::Priority::normal, [this, listener] { serve_port(*listener); });
  return true;
}

void Plc::power_off() {
  {
    const std::scoped_lock lock(mutex_);
    close(std::exchange(listener_, nullptr));
    close(std::exchange(connection_, nullptr));
  }
  // These two lines end a stall and the wait for the next scan, so that the PLC's thread ends soon.
  stalled_ = false;
  is_off_.set();
  if (thread_.joinable()) thread_.join();
}

void Plc::set_input(int module, int channel, bool on) {
  auto& word = registers_[first_register(digital_inputs, module, channel)];
  const auto bit = static_cast<std::uint16_t>(1 << (channel - 1));
  if (on) {
    word |= bit;
  } else {
    word &= static_cast<std::uint16_t>(~bit);
  }
}

void Plc::set_analog_input(int module, int channel, std::int16_t value) {
  registers_[first_register(analog_inputs, module, channel) + channel - 1] = value;
}

bool Plc::output(int module, int channel) const {
  const std::uint16_t word = registers_[first_register(digital_outputs, module, channel)];
  return has_master() && (word >> (channel - 1) & 1) != 0;
}

std::int16_t Plc::analog_output(int module, int channel) const {
  const int number = first_register(analog_outputs, module, channel) + channel - 1;
  return has_master() ? static_cast<std::int16_t>(registers_[number]) : std::int16_t{0};
}

bool Plc::has_master() const {
  return plat::ticks() - heard_at_ < longest_silence;
}

void Plc::on_request(RequestHook hook) {
  const std::scoped_lock lock(hook_mutex_);
  hook_ = std::move(hook);
}

void Plc::send(std::span<const std::uint8_t> bytes) {
  std::unique_lock lock(mutex_);
  const auto connection = connection_;
  lock.unlock();
  if (connection) send_all(*connection, bytes);
}

void Plc::serve_port(plat::TcpListener& listener) {
  while (const std::shared_ptr connection = listener.accept()) {
    {
      const std::scoped_lock lock(mutex_);
      // When power_off() came just after this connection, it has taken the listener away, and nobody may be
      // served any more.
      if (!listener_) return;
      connection_ = connection;
    }
    connection->set_no_delay(true);
    serve(*connection);
    connection->close();
  }
}

void Plc::serve(plat::TcpSocket& connection) {
  // Each turn first receives only the bytes before `unit_at`, because they tell how long the rest of the
  // frame is.
  for (Bytes request(unit_at); receive_all(connection, request); request.resize(unit_at)) {
    // When these bytes make no sense, the beginning of the next frame cannot be found. So the connection
    // ends.
    const std::size_t rest = word_at(request, length_at);
    if (word_at(request, protocol_at) != 0 || rest < shortest_rest || rest > longest_rest) return;
    request.resize(unit_at + rest);
    if (!receive_all(connection, std::span(request).subspan(unit_at))) return;
    // While a test stalls the PLC, the request gets no answer.
    while (stalled_) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    await_scan();
    // power_off() may have closed the connection during the waits above.
    if (!connection.is_open()) return;

    // The answer repeats transaction, protocol and unit of the request. Its length counts the unit and
    // `result`.
    const Bytes result = execute(std::span(request).subspan(function_at));
    Bytes answer(request.begin(), request.begin() + length_at);
    append_word(answer, 1 + result.size());
    answer.push_back(request[unit_at]);
    answer.insert(answer.end(), result.begin(), result.end());

    {
      // A test may look at the request here, and change or empty the answer.
      const std::scoped_lock lock(hook_mutex_);
      if (hook_) hook_(request, answer);
    }
    if (!answer.empty() && !send_all(connection, answer)) return;
  }
}

void Plc::await_scan() {
  // A scan begins whenever the clock is at a multiple of `scan_ms_`.
  if (scan_ms_ > 0) is_off_.wait(scan_ms_ - static_cast<int>(plat::ticks_ms() % scan_ms_));
}

Bytes Plc::execute(std::span<const std::uint8_t> request) {
  // A request has the function, the first register, and then a value or a number of registers. When it writes
  // several registers, the number of bytes and the values follow.
  constexpr std::size_t first_at = 1, count_at = 3, head = 5;
  const std::uint8_t function = request[0];
  // A refusal repeats the function with its highest bit set.
  const auto refusal = [&](std::uint8_t code) {
    return Bytes{static_cast<std::uint8_t>(function | 0x80), code};
  };

  // A test can make the PLC refuse every request, see fail().
  if (const std::uint8_t code = exception_; code != 0) return refusal(code);
  if (function != read_registers && function != write_register && function != write_registers) {
    return refusal(illegal_function);
  }
  if (request.size() < head) return refusal(illegal_value);
  const int first = word_at(request, first_at);
  const int count = function == write_register ? 1 : word_at(request, count_at);
  const bool is_whole = function == write_registers
                            ? request.size() == head + 1 + 2 * count && request[head] == 2 * count
                            : request.size() == head;
  const int most = function == read_registers ? most_read : most_written;
  if (!is_whole || count < 1 || count > most) return refusal(illegal_value);
  if (first + count > register_count) return refusal(illegal_address);

  if (function == read_registers) {
    Bytes answer{function, static_cast<std::uint8_t>(2 * count)};
    for (int i = 0; i < count; ++i) append_word(answer, registers_[first + i]);
    return answer;
  }
  const auto values = request.subspan(function == write_register ? count_at : head + 1);
  for (int i = 0; i < count; ++i) registers_[first + i] = word_at(values, 2 * i);
  // By writing the first output, the master shows that it lives.
  if (first <= first_output && first_output < first + count) heard_at_ = plat::ticks();
  // The answer to a write repeats the beginning of the request.
  return {request.begin(), request.begin() + head};
}

}  // namespace sim
