#pragma once

#include <vector>

#include "pages/kit/page_builder.h"

/// The list at the right of the motion diagnostics: a lamp for each input that the machine has, some with a
/// sensor's reading in their captions. GUI thread.
class DiagnosticsInputs {
 public:
  /// The lamps of plain inputs are left to the page's ShowStatus.
  void Declare(PageBuilder& page);
  void Refresh(TWFpage& page) const;

  struct Input;

 private:
  std::vector<const Input*> lines_;  ///< as declared, from ID_LED1 on
};
