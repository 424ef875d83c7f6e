#include "web/machine/ink_figures.h"

#include <algorithm>

InkFigures::InkFigures(const InkUsageEntry& ink) : toPrint(ink.inkToPrint), toClean(ink.InkToClean()) {
  std::ranges::copy(ink.cleanings, cleanings.begin());
}

InkFigures::InkFigures(const PrintJobRecord::Ink& ink)
    : cleanings{ink.softCleanings, ink.normalCleanings, ink.strongCleanings},
      toPrint(ink.inkToPrint),
      toClean(ink.inkToClean) {}

void InkFigures::Add(const InkFigures& more) {
  for (int kind = 0; kind < cleaningKindCount; ++kind) cleanings[kind] += more.cleanings[kind];
  toPrint += more.toPrint;
  toClean += more.toClean;
}

void InkFigures::Write(TWFhttpresource& reply) const {
  reply.BeginObject("Cleanings");
  reply.WriteInt("Soft", cleanings[0]);
  reply.WriteInt("Normal", cleanings[1]);
  reply.WriteInt("Strong", cleanings[2]);
  reply.EndNode();
  reply.BeginObject("Usage");
  reply.WriteDouble("ToPrint", toPrint);
  reply.WriteDouble("ToClean", toClean);
  reply.EndNode();
}
