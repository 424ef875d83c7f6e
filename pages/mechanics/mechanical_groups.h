#pragma once

#include <optional>

class PageBuilder;

/// Declares the tree of this machine's mechanical parameters, with that group open.
void DeclareMechanicalGroups(PageBuilder& page, std::optional<int> openGroup);
