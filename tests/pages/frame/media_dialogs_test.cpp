/*
 * Plays through the dialogs that make and delete media profiles and checks the profile in use, the
 * files on disk and the error raised. A timer acts as the person: whenever a window other than the
 * panel is on top, it takes the next answer from the queue. A dialog that asks too much or too
 * little fails the test.
 */
#include "pages/frame/media_dialogs.h"

#include <deque>

#include "model/media_profile.h"
#include "model/records/data_file.h"
#include "pages/pages_fixture.h"
#include "support/host/full_disk.h"

namespace {

class MediaDialogs : public PagesTest {
 protected:
  MediaDialogs() {
    panel.show();
    MEDIA_ScanProfiles(false);
  }

  /// Each window that opens gets the next answer: "No" and "Yes" are buttons, anything else is typed.
  void Run(void (*dialog)(), std::deque<std::string> answers) {
    QTimer person;
    QObject::connect(&person, &QTimer::timeout, [&] {
      if (&TopWindow() == &panel) return;
      // A window too many is closed as well as reported; otherwise the dialog would never return
      // and the test would hang.
      if (answers.empty()) {
        ADD_FAILURE() << "a window is still open";
        return TopWindow().EndModal(0);
      }
      const std::string answer = answers.front();
      answers.pop_front();
      answer == "No" || answer == "Yes" ? TopWindow().EndModal(answer == "Yes") : Type(answer);
    });
    person.start(0);
    dialog();
    EXPECT_TRUE(answers.empty());
  }
};

TEST_F(MediaDialogs, ANewProfileOverwritesOnlyWhenToldTo) {
  Set("MediaTension", 70);
  // The slash is dropped from the name, which would otherwise point into a folder.
  Run(MEDIA_NewProfile, {"Si/lk"});
  EXPECT_EQ(MEDIA_CurrentName(), "Silk");
  const std::string silk = folder.read("Media/Silk");

  // Brings the default's values back, so that overwriting Silk later yields a different file from
  // the first.
  MEDIA_LoadProfile("Default");
  Run(MEDIA_NewProfile, {"Silk", "No"});
  EXPECT_EQ(MEDIA_CurrentName(), "Default");
  EXPECT_EQ(folder.read("Media/Silk"), silk);
  Run(MEDIA_NewProfile, {"Silk", "Yes"});
  EXPECT_EQ(MEDIA_CurrentName(), "Silk");
  EXPECT_NE(folder.read("Media/Silk"), silk);

  // From here to the end of the test the disk is short of space: the save fails and the old
  // profile stays in use.
  const FullDisk full(10);
  Run(MEDIA_NewProfile, {"Wool"});
  EXPECT_EQ(app.lastError, errorCannotSave);
  EXPECT_EQ(MEDIA_CurrentName(), "Silk");
}

TEST_F(MediaDialogs, DeletingAsksAndSparesTheDefault) {
  // The default is in use and no answers are given, so any window that opened would be a failure.
  Run(MEDIA_DeleteProfile, {});
  Set("MediaTension", 70);
  Run(MEDIA_NewProfile, {"Silk"});
  Run(MEDIA_DeleteProfile, {"No"});
  EXPECT_TRUE(MEDIA_ProfileExists("Silk"));

  Run(MEDIA_DeleteProfile, {"Yes"});
  EXPECT_EQ(MEDIA_CurrentName(), "Default");
  EXPECT_EQ(CurrentMedia.tension, 50);
  EXPECT_EQ(Parm("Status.CurrentMediaName").ChoiceCount(), 1);
}

}  // namespace
