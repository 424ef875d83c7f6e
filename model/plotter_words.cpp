/*
 * Holds the machine's words, which constinit makes ready before any dynamic initializer runs.
 */
#include "model/plotter_words.h"

constinit PlotterWords Plotter;
constinit plat::Shared<std::uint8_t> GlueApplicationMode;
