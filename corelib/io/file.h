#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "corelib/io/istream.h"
#include "corelib/system/iplatform.h"

namespace tw::io {

/// A file as a stream. While it is closed every operation answers 0 or false, but close() and eof() true.
class File : public IStream {
 public:
  /// Writing without `appending` empties the file, also together with reading.
  enum Flags : std::uint32_t { for_reading = 1, for_writing = 2, appending = 4, as_text = 0x10 };
  enum Bom : int { bom_utf8, bom_utf16le };
  using Time = system::IPlatform::Time;

  File() = default;
  /// isOpen() tells whether it opened.
  File(std::string_view path, std::uint32_t flags) { File::open(path, flags); }

  /// Closes the file that was open before.
  virtual bool open(std::wstring_view path, std::uint32_t flags);
  virtual bool open(std::string_view path, std::uint32_t flags);
  /// As std::fopen takes it; empty with neither reading nor writing.
  [[nodiscard]] static std::string modeText(std::uint32_t flags);

  [[nodiscard]] bool isOpen() const override { return file_ != nullptr; }
  bool close() override;
  std::uint32_t read(void* destination, std::uint32_t count) override;
  std::uint32_t write(const void* source, std::uint32_t count) override;
  bool seek(std::int64_t offset, int origin) override;
  [[nodiscard]] std::int64_t tell() const override;
  [[nodiscard]] std::int64_t size() override;
  bool flush() override;

  /// Writes the byte order mark of a Bom; false for any other number.
  virtual bool writeBom(int encoding);
  /// Whether a read has met the end.
  [[nodiscard]] virtual bool eof() const;

  /// In UTC. Each may be null.
  bool times(Time* creation, Time* modification, Time* access) const;
  static bool times(std::string_view path, Time* creation, Time* modification, Time* access);

 private:
  system::IPlatform::OpenFile file_;
};

}  // namespace tw::io
