#pragma once

#include <vector>

#include "pages/kit/page_builder.h"

/// The list of the machine's inputs, at the right of the motion diagnostics. Each input has a lamp, and the
/// captions of some lamps also tell what a sensor reads. GUI thread.
class DiagnosticsInputs {
 public:
  /// Declares a lamp for each input that the machine has. To be called in the page's Declare. Lamps that show
  /// a status of the machine are kept up to date by the page's ShowStatus.
  void Declare(PageBuilder& page);
  /// Brings the sensors' readings up to date, and the lamps that show no status. To be called in the page's
  /// Refresh.
  void Refresh(TWFpage& page) const;

  /// A row of the table of all inputs.
  struct Input;

 private:
  /// The inputs that were declared. Their lamps have the ids from ID_LED1 on, in the same order.
  std::vector<const Input*> lines_;
};
