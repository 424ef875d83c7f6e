#pragma once

// The prints that the machine makes by itself. A thread of their own hands their swathes to job control, and
// CurrentJob.testDrawRunning is set until the job has ended. Any thread but the automation cycle.

/// For PRINT_TestDraw: ends the test print.
inline constexpr int endTestDraw = 0;

/// Enters remote mode, starts the test print of that id, which is its button's, and shows "TestPrintPage".
/// It is refused while another runs, and for an id that no test print has. `endTestDraw` aborts a running job
/// without waiting for it, enters local mode and, but in an emergency, returns to the page where the test
/// was started.
void PRINT_TestDraw(int id);

/// Starts a job that only sends swathes to the heads, until the test length is reached or JobState becomes
/// `aborting`. Returns at once; does nothing while a job runs.
void PRINT_StartHeadsConnectionTest();
