/*
 * Turns a compiler's date text into a count of days, once per run for the module's own date.
 */
#include "mapdoc/buildnumber.h"

#include <chrono>

int32_t BuildNumberOfDate(std::string_view date) {
    using namespace std::chrono;
    static constexpr std::string_view kMonths = "JanFebMarAprMayJunJulAugSepOctNovDec";
    const auto number = [&](size_t at, size_t count) {
        unsigned value = 0;
        // In "Jun  5 2023" the padding space counts as 0, so the day is 5; "Jun" is found at 15,
        // which gives month 6. The result is 9720.
        for (const char c : date.substr(at, count)) value = value * 10 + (c == ' ' ? 0 : unsigned(c - '0'));
        return value;
    };
    const month month(unsigned(kMonths.find(date.substr(0, 3)) / 3 + 1));
    const sys_days day = year(int(number(7, 4))) / month / number(4, 2);
    return int32_t((day - sys_days(1996y / October / 24d)).count());
}

int32_t GetBuildNumber() {
    static const int32_t number = BuildNumberOfDate(__DATE__);
    return number;
}
