/*
 * Turns the common clock's local time into the engine's date type, down to the second.
 */
#pragma once

#include "common/clock.h"
#include "engine/foundation/time/date_time.h"

inline CDateTime ToDateTime(const LocalTime& time) {
    return CDateTime(time.year, time.month, time.day, time.hour, time.minute, time.second);
}

inline CDateTime GetLocalDateTime() {
    return ToDateTime(GetLocalTime());
}
