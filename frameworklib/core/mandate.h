#pragma once

#include <cstdint>

/// The right to begin motions, which the next stop ends: an emergency, a cover, an error. Whoever begins
/// something that moves an axis (a touch, a key, a command from the web, a job, a cleaning, an automatic
/// care) takes one at that moment. It travels with the work through queues and threads, and machine control
/// refuses what asks for a motion with one that has ended.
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
  [[nodiscard]] bool Holds() const;

  /// That of the innermost Scope of the calling thread. Outside of all, that of this moment.
  [[nodiscard]] static TWFmandate Current();

  /// What the thread asks for while this lives has the given mandate.
  class Scope {
   public:
    explicit Scope(const TWFmandate& mandate);
    ~Scope();
    Scope(const Scope&) = delete;
    Scope& operator=(const Scope&) = delete;

   private:
    friend class TWFmandate;
    const Scope* outer_;
    std::uint32_t stops_;
  };

  /// A stop: all that were taken so far end.
  static void EndAll();

 private:
  explicit TWFmandate(std::uint32_t stops) : stops_(stops) {}

  std::uint32_t stops_;  ///< how many there had been
};
