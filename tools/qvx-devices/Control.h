#pragma once
#include <qvxsdk/Device/QvxDevice.h>

// Prints the versions and the state of one of the maker's devices; nothing for any other.
void printControl(const QVXSDK::Device::QvxDevice& device);
