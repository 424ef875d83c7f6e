#pragma once

/// The values of the parameter "InkSupply.Cleaning.CappingType": the revisions of the capping station, on
/// which the heads rest between two jobs.
enum CappingType {
  cappingRevision10 = 0,
  cappingRevision15 = 1,
  /// This station has no pumps. On the oldest machines (models::withLegacyCapping) it also carries the wiper.
  cappingRevision20 = 2,
};
