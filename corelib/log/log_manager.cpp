#include "corelib/log/log_manager.h"

#include "corelib/exception.h"
#include "corelib/times.h"

namespace tw::log {

Dispatcher::Dispatcher() {
  worker_.setPriority(system::priority_idle);
  if (!worker_.start()) throw Exception("failed to start LogManager");
}

void Dispatcher::log(const std::string& text1, const std::string& text2, std::uint32_t level,
                     const std::string& file, int line, const std::string& function) {
  const std::scoped_lock lock(queue_mutex_);
  if (!enabled_ || level < min_level_) return;
  queue_.push_back(std::make_shared<Message>(text1, text2, level, utils::local_time(), file, line, function));
}

bool Dispatcher::flush() {
  bool delivered = false;
  while (const std::shared_ptr<Message> message = take_oldest()) {
    const std::scoped_lock lock(sink_mutex_);
    sinks_(message);
    delivered = true;
  }
  return delivered;
}

boost::signals2::connection Dispatcher::connect(const Signal::slot_type& sink) {
  const std::scoped_lock lock(sink_mutex_);
  return sinks_.connect(sink);
}

bool Dispatcher::is_enabled() const {
  const std::scoped_lock lock(queue_mutex_);
  return enabled_;
}

void Dispatcher::set_enabled(bool enabled) {
  const std::scoped_lock lock(queue_mutex_);
  enabled_ = enabled;
}

std::uint32_t Dispatcher::min_level() const {
  const std::scoped_lock lock(queue_mutex_);
  return min_level_;
}

void Dispatcher::set_min_level(std::uint32_t level) {
  const std::scoped_lock lock(queue_mutex_);
  min_level_ = level;
}

void Dispatcher::finish() noexcept {
  worker_.stop();
  try {
    flush();
  } catch (...) {
    // A sink has thrown, although it must not. The exception ends here, because a destructor has called this
    // function.
  }
}

std::shared_ptr<Message> Dispatcher::take_oldest() {
  const std::scoped_lock lock(queue_mutex_);
  if (queue_.empty()) return nullptr;
  std::shared_ptr<Message> oldest = std::move(queue_.front());
  queue_.pop_front();
  return oldest;
}

}  // namespace tw::log
