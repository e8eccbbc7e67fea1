// Marks what the SDK offers to other modules; everything else stays inside the library.
#pragma once
#define QVXSDK_API __attribute__((visibility("default")))
