#pragma once

#include <cstdint>
#include <string_view>

/// The parts of the machine that a stop can concern. An open cover usually stops only the carriage's side or
/// only the media's side.
enum class TWFarea : std::uint8_t {
  all,
  carriage,  ///< the carriage with its heads, the wiper and the capping
  media,     ///< the belt and its rolls
};

/// The right to begin motions. The next stop ends this right: an emergency, an error, the halt key or an open
/// cover. Whoever begins something that moves an axis (a touch, a key, a command from the web, a job, a
/// cleaning, an automatic care) takes a mandate at that moment. The mandate travels with the work through
/// queues and threads. Machine control refuses a motion whose mandate has ended, and every motion of a thread
/// that has no mandate.
///
///     const TWFmandate mandate;                      // at the touch
///     ...
///     const TWFmandate::Scope scope(mandate);        // where the touch is answered, on whatever thread
///     CTRL_Execute(CMD_Y_POSITION | commandWait, …); // refused when a stop came between
///
/// Any thread may use mandates, also the automation cycle.
class TWFmandate {
 public:
  /// Takes a mandate at this moment: the next stop ends it.
  TWFmandate();
  /// Returns a mandate that no stop ends. It is meant, for example, for ending a motion, or for lifting the
  /// heads away from a fold.
  [[nodiscard]] static TWFmandate Endless();
  /// Returns true while a motion may begin with this mandate.
  [[nodiscard]] bool Holds() const { return !HasEnded() && !isLetGo_ && !isMissing_; }
  /// Returns true after a stop that ends this mandate, or once the mandate is withdrawn. Motions that were
  /// begun with this mandate then have to end too. When an operator lets go of an arrow, his mandate has not
  /// ended, but nothing more may begin with it.
  [[nodiscard]] bool HasEnded() const;
  /// Returns true when Current has made this mandate for a thread that had none. The log then tells that
  /// `motion` is refused, and names the calling thread. For any other mandate this returns false and logs
  /// nothing.
  bool TellIfMissing(std::string_view motion) const;

  /// Returns this mandate for motions in one area alone. A stop that concerns only the other area does not
  /// end it.
  [[nodiscard]] TWFmandate For(TWFarea area) const;
  /// Returns this mandate for work that can be called off. The mandate is withdrawn as soon as `goesOn`
  /// returns false, and then the motion that runs is given up as well. `goesOn` is called often, and by any
  /// thread.
  [[nodiscard]] TWFmandate While(bool (*goesOn)()) const;
  /// Returns true for a mandate that was made by While. Whoever waits for a motion then has to ask
  /// IsWithdrawn again and again, because no event tells of it.
  [[nodiscard]] bool CanBeWithdrawn() const { return goesOn_ != nullptr; }
  /// Returns true when the work has been called off.
  [[nodiscard]] bool IsWithdrawn() const { return goesOn_ != nullptr && !goesOn_(); }

  /// Returns the mandate of the calling thread's innermost Scope. Outside of every Scope the thread has no
  /// mandate. This function then returns a mandate with which no motion may begin. Such a mandate does not
  /// count as ended, so waits and the ends of motions go on.
  [[nodiscard]] static TWFmandate Current();

  class Scope;

  /// Tells of a stop of the whole machine: all mandates that were taken so far end.
  static void EndAll();
  /// Tells of a stop that concerns `area`. The mandates that were taken so far end, but those that are for
  /// the other area alone go on.
  static void End(TWFarea area);

 private:
  /// The number of stops of each area until this mandate was taken. When an area of the mandate has had more
  /// stops since, the mandate has ended.
  std::uint32_t stopsOfCarriage_, stopsOfMedia_;
  TWFarea area_ = TWFarea::all;
  bool isMissing_ = false;  ///< made by Current for a thread that has no mandate
  bool isEndless_ = false;  ///< no stop ends the mandate
  bool isLetGo_ = false;    ///< the operator has let go of the arrow that he held for the motion
  /// Tells whether the work goes on; null for work that can't be called off.
  bool (*goesOn_)() = nullptr;
};

/// What a step of a command does when the operator lets go of the arrow that he holds for the command.
enum class TWFletGo {
  /// The step goes on to its end. It only prepares the movement, and heads, washer and rolls must not be left
  /// half-way.
  arrives,
  /// The step stops, because it is the movement of belt or carriage itself. Its mandate then counts as
  /// withdrawn (see IsWithdrawn). The thread that waits for the step notices that, and gives the step up.
  stops
};

/// Gives its thread a mandate. While a Scope lives, all motions that its thread asks for have this mandate,
/// unless the thread makes another Scope within it.
class TWFmandate::Scope {
 public:
  /// Gives the thread `mandate`, whatever mandate it has had before.
  explicit Scope(const TWFmandate& mandate);
  /// Gives each request of the thread a new mandate. This is for a thread whose every request is a decision
  /// of its own, as in a test that plays the operator.
  struct Anew {};
  explicit Scope(Anew);
  /// Keeps the mandate of the scope around this one. This is for a sequence of motions or one of its steps.
  /// `atLetGo` tells what these motions do when the operator lets go of his arrow. If the motions of the
  /// scope around this one stop then, those of this scope stop too, whatever `atLetGo` says.
  explicit Scope(TWFletGo atLetGo = TWFletGo::arrives);
  /// Keeps the mandate of the scope around this one, but only for `area`. All motions of this scope have to
  /// be in that area, because stops of the other area no longer end them.
  explicit Scope(TWFarea area);
  ~Scope();
  Scope(const Scope&) = delete;
  Scope& operator=(const Scope&) = delete;

  // End and LetGo change the mandate of this scope. Only the scope's own thread may call them.

  /// Withdraws the mandate, because whoever gave the command has taken the command back.
  void End() { isEnded_ = true; }
  /// Notes that the operator has let go of the button that he held for the command (true), or that he holds
  /// the button again (false). In between no further motion begins with this mandate. To be called only for a
  /// scope that was made with a mandate. A scope that keeps the mandate of the scope around it ignores the
  /// call.
  void LetGo(bool isLetGo) { isLetGo_ = isLetGo; }

 private:
  friend class TWFmandate;
  /// The scope around this one on the same thread, or null.
  const Scope* const outer_;
  const bool isAnew_ = false;  ///< each request gets a new mandate
  const bool isInherited_;     ///< the mandate is that of `outer_`, and ends with it
  const bool stopsAtLetGo_;    ///< a motion of this scope stops when the operator lets go of his arrow
  bool isEnded_ = false, isLetGo_ = false;
  /// The mandate that the scope was made with. When `isInherited_` is true, only the area of this mandate
  /// counts, until End withdraws it.
  const TWFmandate mandate_;
};
