#pragma once
#include <algorithm>
#include <vector>

// The middle one of several measurements, which a busy moment hardly changes.
inline double median(std::vector<double> values)
{
    std::ranges::sort(values);
    return values.at(values.size() / 2);
}
