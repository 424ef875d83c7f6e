#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/threads/shared.h"

class IOB204_GATEWAY;

/// A value of a function block that has a place in one of its four input or result words.
struct IOB_FB_VALUE {
  enum Direction : std::uint8_t { input = 0, result = 1, alert = 2 };  ///< alert: a result reported by itself

  const char* name = "";
  Direction direction = input;
  int half = 0;         ///< 0 to 7: first and second half of word 1, and so on
  bool isReal = false;  ///< a 32-bit floating-point number
};

struct IOB_FB_PARAMETER {
  const char* name = "";
  std::int32_t value = 0;  ///< at first
  bool isReal = false;
};

/// What makes a kind of function block.
struct IOB_FB_KIND {
  int type = 0;        ///< on the gateway
  int inputWords = 0;  ///< that are sent in the cycle
  std::span<const IOB_FB_VALUE> values;
  std::span<const IOB_FB_PARAMETER> parameters;
};

/// A small function that an IOB204 gateway runs by itself: it takes inputs from process data of nodes or of
/// other blocks, and gives results to nodes and to us. A driver makes it with std::make_shared, attaches it
/// to its gateway and binds it; each connect downloads it.
///
/// Its words are shared: the driver writes inputs that are not bound, the gateway's thread writes the others
/// and the results, and any thread may look.
class IOB_FB : public std::enable_shared_from_this<IOB_FB> {
 public:
  /// Whole numbers; floating-point numbers by their bits.
  using Word = plat::Shared<std::int32_t>;

  virtual ~IOB_FB() = default;
  IOB_FB(const IOB_FB&) = delete;
  IOB_FB& operator=(const IOB_FB&) = delete;

  // While the machine is built.
  /// To be called after a device of that gateway was made, which also makes the gateway.
  void Attach(int gateway, std::string_view name);
  /// Addresses are those of TWFdrv::GetIoAddress and of this class.
  void BindInput(std::string_view name, std::uint32_t source);
  void BindOutput(std::uint32_t destination, std::string_view name);
  /// Where the input or result lies; 0 when there is none of that name.
  [[nodiscard]] std::uint32_t GetIoAddress(std::string_view name) const;

  /// The input, result or parameter of that name; null when there is none. A parameter counts from the next
  /// download or WriteParameter on.
  [[nodiscard]] Word* Find(std::string_view name);

  // These wait for the gateway.
  /// Sends parameter `index`, counted from 0.
  bool WriteParameter(int index);
  bool WriteObject(int index, int subIndex, std::uint32_t value);
  /// For the monitor: has the gateway report all inputs and results every `period` ms; 0: only alerts again.
  void SetOutputMode(int period);

  /// For the monitor: what it shows, in its order.
  struct Shown {
    std::string name;
    std::int32_t value = 0;
    bool isReal = false;
  };
  struct Display {
    std::vector<Shown> values, computed, parameters;
  };
  [[nodiscard]] virtual Display UpdateDisplay() const;

  // For the gateway.
  /// Creates the block there. False when that failed.
  [[nodiscard]] virtual bool Download(IOB204_GATEWAY& gateway);
  /// Cycle thread: sends the input words that changed.
  void TransmitInputs(IOB204_GATEWAY& gateway);
  /// The gateway's thread: takes word 1 to 4 as the gateway has it. Of an input word only the halves that are
  /// bound to a source, as the driver writes the others.
  void TakeWord(IOB_FB_VALUE::Direction direction, int slot, std::uint64_t value);

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] int Number() const { return number_; }

 protected:
  explicit IOB_FB(const IOB_FB_KIND& kind);

  static constexpr int words = 4, halves = 2 * words;

  std::array<Word, halves> inputs_{}, results_{};
  static constexpr std::size_t maxParameters = 15;
  std::array<Word, maxParameters> parameters_{};

 private:
  struct Binding {
    int half = 0;
    std::uint32_t address = 0;
  };
  /// A half's place among all blocks, as mapping words name it.
  [[nodiscard]] std::uint32_t ImageIndex(int half) const;
  /// The word whose changes the gateway reports by itself; 0: none.
  [[nodiscard]] int AlertSlot() const;

  const IOB_FB_KIND& kind_;
  std::string name_;
  plat::Shared<int> number_ = 0;  ///< on the gateway, from 1
  std::weak_ptr<IOB204_GATEWAY> gateway_;
  std::vector<Binding> inputBindings_, outputBindings_;
  std::array<bool, halves> isBound_{};
  std::array<std::uint64_t, words> lastSent_{};             ///< cycle thread
  plat::Shared<int> mappedInputs_ = 0, mappedResults_ = 0;  ///< indexes on the gateway
};

/// Passes on one of six values, chosen by an index.
class IOB_FB_SELECTOR : public IOB_FB {
 public:
  IOB_FB_SELECTOR();
};

/// Watches the difference of two values.
class IOB_FB_DELTA : public IOB_FB {
 public:
  IOB_FB_DELTA();
};

class IOB_FB_PID : public IOB_FB {
 public:
  IOB_FB_PID();

  /// Stored as a whole or a real number, as the parameter "setp_is_int" tells.
  void SetSetPoint(double value);
  [[nodiscard]] Display UpdateDisplay() const override;
};

/// Computes expressions such as "r1=v1+v2;" of its inputs v1 to v8, parameters p1 to p8, results r1 to r8 and
/// the temporary values t1 to t8.
class IOB_FB_COMPUTE : public IOB_FB {
 public:
  IOB_FB_COMPUTE();

  /// An 'f' in an expression makes all operands after it floating-point numbers.
  void AddExpressions(std::string_view text);
  [[nodiscard]] bool Download(IOB204_GATEWAY& gateway) override;

 private:
  std::vector<std::uint32_t> expressions_;
};
