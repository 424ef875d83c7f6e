#pragma once

/// Registers the texts of bus errors and of failed initialisations. Done at each start of the automation.
void RegisterBusErrors();
