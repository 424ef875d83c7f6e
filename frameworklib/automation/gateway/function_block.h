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

/// Describes an input or a result of a function block. A block has four input words and four result words of
/// 64 bits, and each word holds two values of 32 bits.
struct IOB_FB_VALUE {
  /// An alert is a result that the gateway reports by itself. The gateway reports all other results, and the
  /// inputs, only while a monitor shows the function block.
  enum Direction : std::uint8_t { input = 0, result = 1, alert = 2 };

  const char* name = "";
  Direction direction = input;
  /// The value's place, from 0 to 7: halves 0 and 1 are the lower and the upper half of word 1, halves 2 and
  /// 3 those of word 2, and so on.
  int half = 0;
  bool isReal = false;  ///< true when the value is a 32-bit floating-point number
};

/// Describes a parameter of a function block. The gateway gets a parameter when the block is created there,
/// and whenever IOB_FB::WriteParameter is called.
struct IOB_FB_PARAMETER {
  const char* name = "";
  std::int32_t value = 0;  ///< the parameter's value in a new block, or the value's bits if `isReal`
  bool isReal = false;
};

/// What all function blocks of one kind have in common.
struct IOB_FB_KIND {
  int type = 0;        ///< the number of this kind on the gateway
  int inputWords = 0;  ///< how many input words the cycle sends, from word 1 on
  std::span<const IOB_FB_VALUE> values;
  std::span<const IOB_FB_PARAMETER> parameters;
};

/// A small function that an IOB204 gateway runs by itself. It takes its inputs from process data of nodes,
/// from other blocks or from this program, and gives its results to nodes and to this program. So it can
/// react without waiting for this program.
///
/// A driver makes the block with std::make_shared, attaches it to a gateway and binds its inputs and outputs.
/// Each time the gateway is connected, the block is created there anew.
///
/// Any thread may read the block's inputs, results and parameters. The driver writes the parameters and those
/// inputs that are not bound. The gateway's thread writes the bound inputs and the results.
class IOB_FB : public std::enable_shared_from_this<IOB_FB> {
 public:
  /// An input, result or parameter. A floating-point number is kept as its bits.
  using Word = plat::Shared<std::int32_t>;

  virtual ~IOB_FB() = default;
  IOB_FB(const IOB_FB&) = delete;
  IOB_FB& operator=(const IOB_FB&) = delete;

  // These functions are called while the machine is built.
  /// Adds this block to a gateway. A device of that gateway must have been made before, because the first
  /// device creates the link to the gateway.
  void Attach(int gateway, std::string_view name);
  /// Binds the input `name`, so that the gateway itself always sets this input to the process data at
  /// `source`. This address comes from TWFdrv::GetIoAddress or from GetIoAddress of another block.
  void BindInput(std::string_view name, std::uint32_t source);
  /// Makes the gateway copy a result to `destination`, an address from TWFdrv::GetIoAddress.
  void BindOutput(std::uint32_t destination, std::string_view name);
  /// Returns the address of an input or result, by which another block can bind it as an input. Returns 0
  /// when there is no value of that name. Alerts have no address: the address that is returned for an alert
  /// is that of the input with the same IOB_FB_VALUE::half, so it is useless.
  [[nodiscard]] std::uint32_t GetIoAddress(std::string_view name) const;

  /// Returns the input, result or parameter of that name, or null when there is none. Whoever writes the
  /// returned word changes the value. An input without a binding reaches the gateway at the end of the cycle,
  /// a parameter only with the next WriteParameter or connect.
  [[nodiscard]] Word* Find(std::string_view name);

  // Each of these functions waits for the gateway's reply. WriteParameter and WriteObject return true when
  // the gateway has taken the value.
  /// Sends the present value of a parameter to the gateway. `index` is its place in the kind's list, from 0.
  bool WriteParameter(int index);
  /// Writes an object of this block on the gateway. The gateway keeps the block's parameters, the bindings of
  /// its inputs and its expressions (IOB_FB_COMPUTE) in such objects.
  bool WriteObject(int index, int subIndex, std::uint32_t value);
  /// Makes the gateway report all inputs and results, for the monitor that shows this block. `period` is the
  /// shortest time between two reports, in ms. When `period` is 0, the gateway goes back to reporting nothing
  /// but alerts.
  void SetOutputMode(int period);

  /// One line of the monitor that shows this block: a value with its name.
  struct Shown {
    std::string name;
    std::int32_t value = 0;
    bool isReal = false;  ///< true when `value` holds the bits of a floating-point number
  };
  /// All that the monitor shows of this block, in the monitor's order: inputs and results, figures computed
  /// from them, and parameters.
  struct Display {
    std::vector<Shown> values, computed, parameters;
  };
  /// Returns the present values of this block, as its monitor shows them.
  [[nodiscard]] virtual Display UpdateDisplay() const;

  // These functions are called by IOB204_GATEWAY, the link to the gateway.
  /// Creates this block on the gateway, with its parameters and bindings, and enters its inputs and results
  /// in the gateway's list of what it can report. Returns false when the block or one of these entries could
  /// not be made.
  [[nodiscard]] virtual bool Download(IOB204_GATEWAY& gateway);
  /// Adds the input words that have changed to the process data that the gateway gets next. Called by the
  /// cycle thread.
  void TransmitInputs(IOB204_GATEWAY& gateway);
  /// Takes over the value of an input or result word that the gateway has reported. `slot` is the word's
  /// number, from 1 to 4. Of an input word only the halves with a binding are taken over, because the driver
  /// writes the others. Called by the gateway's thread.
  void TakeWord(IOB_FB_VALUE::Direction direction, int slot, std::uint64_t value);

  [[nodiscard]] const std::string& Name() const { return name_; }
  [[nodiscard]] int Number() const { return number_; }

 protected:
  explicit IOB_FB(const IOB_FB_KIND& kind);

  /// The inputs consist of this many words. Each word has two halves, and each half is one value of 32 bits.
  /// The results have the same numbers of words and halves.
  static constexpr int words = 4, halves = 2 * words;

  /// The present inputs and results, each at its place IOB_FB_VALUE::half. Alerts are among the results.
  std::array<Word, halves> inputs_{}, results_{};
  static constexpr std::size_t maxParameters = 15;
  std::array<Word, maxParameters> parameters_{};

 private:
  /// Connects the input or result at `half` with process data at an address.
  struct Binding {
    int half = 0;
    std::uint32_t address = 0;
  };
  /// Returns the number under which the gateway knows this block's input or result at `half`. The first
  /// block's inputs have the numbers 0 to 7, the second block's 8 to 15, and so on. The results are numbered
  /// in the same way.
  [[nodiscard]] std::uint32_t ImageIndex(int half) const;
  /// Returns the number of the result word that holds the alerts, from 1, or 0 for a kind of block without
  /// alerts.
  [[nodiscard]] int AlertWord() const;

  const IOB_FB_KIND& kind_;
  std::string name_;
  plat::Shared<int> number_ = 0;  ///< the block's number on the gateway, from 1
  std::weak_ptr<IOB204_GATEWAY> gateway_;
  std::vector<Binding> inputBindings_, outputBindings_;
  std::array<bool, halves> isBound_{};  ///< tells which inputs have a binding
  /// The input words as they were last sent to the gateway. Only the cycle thread uses them, and Download,
  /// which runs before the cycle.
  std::array<std::uint64_t, words> lastSent_{};
  /// The indexes under which the gateway reports this block's inputs and results. IOB204_GATEWAY::MapIn has
  /// returned them.
  plat::Shared<int> mappedInputs_ = 0, mappedResults_ = 0;
};

/// Gives one of six values as its result. The input "index" tells which.
class IOB_FB_SELECTOR : public IOB_FB {
 public:
  IOB_FB_SELECTOR();
};

/// Computes the difference of two values, and can raise an alert when the difference leaves a range.
class IOB_FB_DELTA : public IOB_FB {
 public:
  IOB_FB_DELTA();
};

/// A PID controller with feed-forward.
class IOB_FB_PID : public IOB_FB {
 public:
  IOB_FB_PID();

  /// Sets the input "set_point". The parameter "setp_is_int" tells whether the gateway takes the set point as
  /// a whole number.
  void SetSetPoint(double value);
  /// Returns the present values, and three computed figures: the sum of the controller's four shares
  /// (proportional, integral, derivative and feed-forward), the scaled input "value" and the scaled input
  /// "ffwd".
  [[nodiscard]] Display UpdateDisplay() const override;
};

/// Computes expressions such as "r1=v1+v2;". Its inputs are called v1 to v8, its parameters p1 to p8, its
/// results r1 to r8, and temporary values t1 to t8. No driver uses such a block now, only tests do.
class IOB_FB_COMPUTE : public IOB_FB {
 public:
  IOB_FB_COMPUTE();

  /// Adds expressions, each of which ends in ';' and needs an operator. An 'f' makes the operand in which it
  /// stands, and all later ones of the expression, floating-point numbers. For example, "r1=v1f*p1;" takes v1
  /// and p1 as floating-point numbers, but not r1.
  void AddExpressions(std::string_view text);
  [[nodiscard]] bool Download(IOB204_GATEWAY& gateway) override;

 private:
  std::vector<std::uint32_t> expressions_;  ///< each expression as the gateway takes it
};
