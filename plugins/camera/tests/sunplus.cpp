#include "plugins/camera/tests/sunplus.h"

std::atomic<int> sunplusAutofocus = 0;

static std::atomic<bool> isSelected = false;

int SunplusCam_Init_ID(int vendor, int product)
{
    isSelected = vendor == 0x3A9F && product == 0xE6D4;
    return 0;
}

int GetASICRegister(int, int address, unsigned char* value)
{
    if (isSelected && address == 0x510) *value = static_cast<unsigned char>(sunplusAutofocus);
    return 0;
}

int SetASICRegister(int, int address, unsigned char value)
{
    if (isSelected && address == 0x510) sunplusAutofocus = value;
    return 0;
}
