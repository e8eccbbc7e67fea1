// Types of a module that this SDK does not include; operations that take them return NOT_SUPPORTED.
#pragma once
namespace QVXSDK::AI {
struct QvxInference {
    int kind = 0;
};
struct QvxQuad {
    int x[4] = {};
    int y[4] = {};
};
enum QvxColorCheckerType { COLOR_CHECKER_UNKNOWN = 0 };
struct QvxColorCheckerInfo {
    int reserved = 0;
};
} // namespace QVXSDK::AI
