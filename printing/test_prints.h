#pragma once

// These functions start the prints that the machine makes by itself. Such a print is a job with a thread of
// its own, which sends the swathes. Any thread may call the functions but the automation cycle.

/// The id with which PRINT_TestDraw ends the test print that runs.
inline constexpr int endTestDraw = 0;

/// Starts the test print of the button with this id. Enters remote mode for it, and shows "TestPrintPage".
/// Only writes a line into the log when another job runs, or when no test print has this id.
/// CurrentJob.testDrawRunning is set until the print has ended.
///
/// With the id `endTestDraw` aborts the job that runs, but does not wait for its end, and enters local mode.
/// Then shows the page again from which the test print was started, except in an emergency.
void PRINT_TestDraw(int id);

/// Starts a test of the data links to the heads. This is a job that only sends swathes to the heads. Their
/// number follows from the length that is set for test prints ("TestLength"). Returns at once. Does nothing
/// while a job runs.
void PRINT_StartHeadsConnectionTest();
