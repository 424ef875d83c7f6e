#pragma once

#include <string>
#include <vector>

/// Reads those of the parameters' files that `files` names, because a restore has replaced them. All other
/// parameters keep their values, also values that are not saved yet. Returns false when a file can't be used.
/// To be called after the first TWFparm::Load, which reads all files. Any thread but the automation cycle.
bool PARM_Reload(const std::vector<std::string>& files);
