#pragma once

#include <cstddef>
#include <optional>
#include <span>

#include "platform/can/canopen.h"

namespace plat::canopen {

struct TransferResult {
  Status status = Status::ok;
  std::size_t size = 0;          ///< of what was read
  std::uint32_t abort_code = 0;  ///< why the node, or the master, gave up
};

/// The master's side of one object transfer: expedited up to 4 bytes, else in segments of 7. It knows neither
/// bus nor time: its owner sends what it returns, and hands it the node's answers until it has a result.
class Transfer {
 public:
  [[nodiscard]] static Transfer download(Object object, std::span<const std::uint8_t> value);
  /// Reads an object into `buffer`; of a longer one as much as fits.
  [[nodiscard]] static Transfer upload(Object object, std::span<std::uint8_t> buffer);

  [[nodiscard]] Data begin();
  /// Takes an answer of the node, and returns the next message to it: none at the end, and none when the
  /// answer belongs to another transfer.
  [[nodiscard]] std::optional<Data> take(const Data& answer);
  /// Ends the transfer for want of an answer, and returns the message that tells the node.
  [[nodiscard]] Data time_out();

  /// None while the transfer is under way.
  [[nodiscard]] const std::optional<TransferResult>& result() const { return result_; }

 private:
  enum class Step { begin_download, download_segments, begin_upload, upload_segments };

  Transfer(Step step, Object object) : step_(step), object_(object) {}

  std::optional<Data> download_begun();
  std::optional<Data> segment_downloaded();
  std::optional<Data> upload_begun(const Data& answer);
  std::optional<Data> segment_uploaded(const Data& answer);

  Data next_segment();
  void store(std::span<const std::uint8_t> content);
  std::nullopt_t succeed();
  Data abort(Status status, std::uint32_t code);
  [[nodiscard]] Data about_object(std::uint8_t command, std::uint32_t number = 0) const;

  Step step_;
  Object object_;
  std::span<const std::uint8_t> value_;
  std::span<std::uint8_t> buffer_;
  std::size_t done_ = 0;  ///< bytes that went over the bus
  std::optional<std::uint32_t> promised_size_;
  std::uint8_t toggle_ = 0;  ///< of the segment under way
  std::optional<TransferResult> result_;
};

}  // namespace plat::canopen
