// The meanings of values that many records have, for Field::Means.
#pragma once

// Gives field tables one wording for units and for special values such as 0, so that records
// describe the same kind of value alike. The tables pass these texts to Field::Means, and being
// constants they can be used in constexpr tables.
inline constexpr const char* InBytes = "in bytes";
inline constexpr const char* InUnixMs = "Unix time in milliseconds";
inline constexpr const char* InUnixMsOrNever = "Unix time in milliseconds; 0: never";
inline constexpr const char* InUnixSeconds = "Unix time in seconds";
inline constexpr const char* InPercent = "in percent";

inline constexpr const char* ClientIdMeaning = "the client's number, which stays his under any name";
inline constexpr const char* QuotaMeaning = "the quota in bytes; 0: unlimited";
// One number covers three cases by its sign: -86400000 gives the client one day from his first
// use.
inline constexpr const char* EndMeaning =
    "when the client ends: Unix time in milliseconds; 0: never; negative: as many milliseconds after his "
    "first use";
inline constexpr const char* ResetMeaning =
    "days after which the client is renewed: he gets as much time again, and his full quota; 0: not";
// With 31, the renewal falls on the 30th in April.
inline constexpr const char* ResetDayMeaning =
    "the day of the month on which the client is renewed, in shorter months the last one; 0: not";
inline constexpr const char* ResetWeekdayMeaning =
    "the day of the week on which the client is renewed, 1 (Monday) to 7 (Sunday); 0: not";
inline constexpr const char* ResetMaxMeaning = "the most renewals; 0: unlimited";
