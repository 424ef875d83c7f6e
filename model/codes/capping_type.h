#pragma once

/// The values of "InkSupply.Cleaning.CappingType".
enum CappingType {
  cappingRevision10 = 0,
  cappingRevision15 = 1,
  cappingRevision20 = 2,  ///< the station carries the wiper
};
