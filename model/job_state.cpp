#include "model/job_state.h"

constinit plat::Shared<JobStateCode> JobState;
plat::Guarded<PrintJobRecord> CurrentJobRecord;
constinit plat::Shared<std::int32_t> PrintedSwathes, JobSwathes;
constinit plat::Shared<std::int32_t> TestPrintFlags;
constinit JobWords CurrentJob;
