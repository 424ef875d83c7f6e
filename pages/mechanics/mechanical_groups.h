#pragma once

#include <optional>

class PageBuilder;

/// Declares the tree of the mechanical parameters that this machine has. `openGroup` is the number of the
/// group that is open, counted from 0 and from the top of the page. Without a value all groups are closed.
void DeclareMechanicalGroups(PageBuilder& page, std::optional<int> openGroup);
