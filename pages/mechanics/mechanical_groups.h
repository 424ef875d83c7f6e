#pragma once

#include <optional>

class PageBuilder;

/// Declares the tree of the mechanical parameters that this machine has. `openGroup` is the number of the
/// group that is open, counted from 0. Without a value all groups are closed.
void DeclareMechanicalGroups(PageBuilder& page, std::optional<int> openGroup);
