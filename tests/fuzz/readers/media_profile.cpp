// A media profile. One that has the size of a record and no more gets its checksum, as the older format does.
#include "model/media_profile.h"

#include <cmath>

#include "frameworklib/core/app.h"
#include "fuzz/fuzz_target.h"
#include "model/parameters.h"

namespace {

// Loads the input as the profile "Vinyl", then checks and formats the values that the rest of the
// program would see. The checks also run after a failed load, because a refused file must not
// leave bad values in CurrentMedia either.
class Profile : public FuzzTarget {
  std::vector<std::string> Seeds() override {
    MEDIA_ScanProfiles(false);
    CurrentMedia.feedingCompensation = -1.5F;
    CurrentMedia.bidirectionalAlignment[2] = 7;
    MEDIA_SaveProfile("Vinyl");
    const std::string file = folder.read("Media/Vinyl");
    // The second seed lacks the last four bytes, so it takes the path on which MEDIA_AppendCrc
    // completes the file.
    return {file, file.substr(0, file.size() - 4)};
  }

  bool Read(std::string_view bytes) override {
    folder.write("Media/Vinyl", bytes);
    MEDIA_AppendCrc("Media/Vinyl");
    const bool isSound = MEDIA_LoadProfile("Vinyl") == 0;
    Require(std::isfinite(CurrentMedia.headGap.load()) && CurrentMedia.headGap >= 0,
            "the head gap is a height");
    // Unlike the gap, the compensation may be negative, as the seed's -1.5 is.
    Require(std::isfinite(CurrentMedia.feedingCompensation.load()), "the compensation is a number");
    for (const TWFparm* parm :
         {&Parm("MediaWidth"), &Parm("HeadGap"), &Parm("FeedingCompensation"), &Parm("UvLamps")}) {
      static_cast<void>(parm->Format(TWFparm::forDisplay) + parm->ToJson());
    }
    return isSound;
  }

  TWFapp app_;
  const ParameterCatalogue parameters_;
};

}  // namespace

std::unique_ptr<FuzzTarget> MakeTarget() {
  return std::make_unique<Profile>();
}
