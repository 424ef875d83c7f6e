#pragma once

#include <cstdint>
#include <string_view>

/// What a stop can concern: a cover seldom stops the whole machine.
enum class TWFarea : std::uint8_t {
  all,
  carriage,  ///< with heads, wiper and capping
  media,     ///< the belt and its rolls
};

/// The right to begin motions, which the next stop ends: an emergency, a cover, an error. Whoever begins
/// something that moves an axis (a touch, a key, a command from the web, a job, a cleaning, an automatic
/// care) takes a mandate at that moment. It travels with the work through queues and threads, and machine
/// control refuses a motion whose mandate has ended. Whoever has taken no mandate begins nothing.
///
///     const TWFmandate mandate;                      // at the touch
///     ...
///     const TWFmandate::Scope scope(mandate);        // where the touch is answered, on whatever thread
///     CTRL_Execute(CMD_Y_POSITION | commandWait, …); // refused when a stop came between
///
/// Any thread, also the cycle.
class TWFmandate {
 public:
  /// Takes a mandate at this moment: the next stop ends it.
  TWFmandate();
  /// A mandate that no stop ends, for what ends a motion or clears the way for one.
  [[nodiscard]] static TWFmandate Endless();
  /// True while a motion may begin with this mandate.
  [[nodiscard]] bool Holds() const { return !HasEnded() && !isLetGo_ && !isMissing_; }
  /// True after a stop, or once the mandate is withdrawn: motions that were begun with it end too. When an
  /// operator lets go of an arrow, his mandate begins nothing more, but has not ended.
  [[nodiscard]] bool HasEnded() const;
  /// True when the calling thread has no mandate (see Current). The log then names the thread, and `motion`
  /// as refused.
  bool TellIfMissing(std::string_view motion) const;

  /// This mandate for motions in that area alone: a stop that concerns only the other area does not end it.
  [[nodiscard]] TWFmandate For(TWFarea area) const;
  /// This mandate for work that can be called off: it is withdrawn as soon as `goesOn` answers false, and
  /// then the motion that runs is given up as well. `goesOn` is asked often, and by any thread.
  [[nodiscard]] TWFmandate While(bool (*goesOn)()) const;
  [[nodiscard]] bool CanBeWithdrawn() const { return goesOn_ != nullptr; }
  [[nodiscard]] bool IsWithdrawn() const { return goesOn_ != nullptr && !goesOn_(); }

  /// The mandate of the calling thread's innermost Scope. Outside of every Scope the thread has none: the
  /// answer may begin nothing, but has not ended, so that waits and the ends of motions go on.
  [[nodiscard]] static TWFmandate Current();

  class Scope;

  /// A stop of the whole machine: all mandates that were taken so far end.
  static void EndAll();
  /// A stop of that area: only mandates for the other area alone go on.
  static void End(TWFarea area);

 private:
  std::uint32_t stopsOfCarriage_, stopsOfMedia_;  ///< number of stops before the mandate was taken
  TWFarea area_ = TWFarea::all;
  bool isMissing_ = false, isEndless_ = false;
  bool isLetGo_ = false;
  bool (*goesOn_)() = nullptr;
};

/// What a step does when the operator lets go of the arrow that he holds for it.
enum class TWFletGo {
  arrives,  ///< it only prepares the movement: heads, washer and rolls are not left half-way
  stops     ///< it is the movement, of belt or carriage: then its mandate counts as withdrawn
};

/// While a Scope lives, all motions that its thread asks for have its mandate.
class TWFmandate::Scope {
 public:
  explicit Scope(const TWFmandate& mandate);
  /// Each request takes a new mandate. For a thread whose every request is a decision of its own, as in a
  /// test that plays the operator.
  struct Anew {};
  explicit Scope(Anew);
  /// Keeps the mandate of the scope around it. For a sequence of motions, or one of its steps.
  explicit Scope(TWFletGo atLetGo = TWFletGo::arrives);
  /// Keeps the mandate of the scope around it, but for `area` alone, where all motions of this scope are.
  explicit Scope(TWFarea area);
  ~Scope();
  Scope(const Scope&) = delete;
  Scope& operator=(const Scope&) = delete;

  // Change the mandate of this scope. Called by its own thread.
  /// Withdraws the mandate: whoever gave the command has taken it back.
  void End() { isEnded_ = true; }
  /// The operator has let go of the arrow, or is back on it. Meanwhile nothing begins.
  void LetGo(bool isLetGo) { isLetGo_ = isLetGo; }

 private:
  friend class TWFmandate;
  const Scope* const outer_;
  const bool isAnew_ = false;
  const bool isInherited_;  ///< the mandate ends with that of `outer_`
  const bool stopsAtLetGo_;
  bool isEnded_ = false, isLetGo_ = false;
  const TWFmandate mandate_;
};
