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
/// care) takes one at that moment. It travels with the work through queues and threads, and machine control
/// refuses what asks for a motion with one that has ended. Whoever has taken none begins nothing.
///
///     const TWFmandate mandate;                      // at the touch
///     ...
///     const TWFmandate::Scope scope(mandate);        // where the touch is answered, on whatever thread
///     CTRL_Execute(CMD_Y_POSITION | commandWait, …); // refused when a stop came between
///
/// Any thread, also the cycle.
class TWFmandate {
 public:
  /// That of this moment.
  TWFmandate();
  /// For what ends a motion, or clears the way for one: no stop ends it.
  [[nodiscard]] static TWFmandate Endless();
  /// It may begin a motion.
  [[nodiscard]] bool Holds() const { return !HasEnded() && !isLetGo_ && !isMissing_; }
  /// By a stop, or withdrawn: what was begun with it ends too. That of an operator who has let go begins
  /// nothing more, but has not ended.
  [[nodiscard]] bool HasEnded() const;
  /// For whoever refuses `motion`: true when nobody has taken it, and then the log names the thread.
  bool TellIfMissing(std::string_view motion) const;

  /// The same for what moves only there: no stop that concerns only the other area ends it.
  [[nodiscard]] TWFmandate For(TWFarea area) const;
  /// The same, for work that can be called off: it is withdrawn as soon as `goesOn` answers false, and then
  /// the motion that runs is given up as well. `goesOn` is asked often, and by any thread.
  [[nodiscard]] TWFmandate While(bool (*goesOn)()) const;
  [[nodiscard]] bool CanBeWithdrawn() const { return goesOn_ != nullptr; }
  [[nodiscard]] bool IsWithdrawn() const { return goesOn_ != nullptr && !goesOn_(); }

  /// That of the innermost Scope of the calling thread. Outside of all there is none: what it answers then
  /// may begin nothing, but has not ended, so that waits and the ends of motions go on.
  [[nodiscard]] static TWFmandate Current();

  class Scope;

  /// A stop: all that were taken so far end.
  static void EndAll();
  /// One of that area alone: those for the other go on.
  static void End(TWFarea area);

 private:
  std::uint32_t stopsOfCarriage_, stopsOfMedia_;  ///< how many there had been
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

/// What the thread asks for while this lives has the given mandate.
class TWFmandate::Scope {
 public:
  explicit Scope(const TWFmandate& mandate);
  /// For a thread each of whose requests is somebody's own decision, as that of a test which plays the
  /// operator: each takes one of its own.
  struct Anew {};
  explicit Scope(Anew);
  /// For a sequence of motions, or one of its steps: that of the scope around it.
  explicit Scope(TWFletGo atLetGo = TWFletGo::arrives);
  /// The same for one whose motions are all in that area.
  explicit Scope(TWFarea area);
  ~Scope();
  Scope(const Scope&) = delete;
  Scope& operator=(const Scope&) = delete;

  // For the mandate of this scope alone, by its own thread.
  /// Withdraws it: whoever gave the command has taken it back.
  void End() { isEnded_ = true; }
  /// The operator has let go of the arrow, or is back on it. Meanwhile nothing begins.
  void LetGo(bool isLetGo) { isLetGo_ = isLetGo; }

 private:
  friend class TWFmandate;
  const Scope* const outer_;
  const bool isAnew_ = false;
  const bool isInherited_;  ///< ends with that of `outer_`
  const bool stopsAtLetGo_;
  bool isEnded_ = false, isLetGo_ = false;
  const TWFmandate mandate_;
};
