// Between pfclock.c and the system's clocks. Nobody else includes this.
#pragma once

#include "kernel/pf/pfclock.h"

/// Chooses the clock behind `pfnanoclock`, unless one is chosen. Ends the process when none works.
void pfIChooseSource(void);

/// `pfclock1` without its first use; needs the source.
uint32_t pfIReadHighResolution(void);

/// Measures the ticks per microsecond of a clock, in tenths.
uint32_t pfIMeasureTickRate10(uint32_t (*readClock)(void));
