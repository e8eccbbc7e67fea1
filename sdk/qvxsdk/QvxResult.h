// The result of every SDK operation that can fail: 0 on success, else a negative code. The SDK's log
// gives the reason.
#pragma once

namespace QVXSDK {

enum [[nodiscard]] QvxResult : int{
    SUCCESS = 0,
    FAILED = -1,
    NOT_SUPPORTED = -2,     // by this device, graph or build
    MODULE_NOT_LOADED = -3, // the module that would do this is not part of the build
    DEVICE_NOT_FOUND = -4,
    INVALID_DEVICE_KEY = -5,  // the device id cannot be read
    INVALID_DEVICE_PATH = -6, // a composite device path lacks the part that is needed
    NOT_READY = -9,           // the pipeline does not run yet
    INVALID_PARAMETER = -10,
    PORT_OPEN_FAILED = -11, // the device's control port or capture node could not be opened
    DEVICE_NOT_OPENED = -12,
    DEVICE_IO_FAILED = -13,
    CREATE_FAILED = -14, // a media element or its format could not be created
    DEVICE_QUERY_FAILED = -15,
    OPERATION_FAILED = -16, // a state change or query inside the media framework or a driver failed
    SCREEN_NOT_FOUND = -19,
    UNKNOWN_SOURCE_ID = -20,
    WRONG_STATE = -23,  // not allowed in the state that the object is in
    INVALID_FILE = -24, // a file or path cannot be opened or used
    ENCODER_BUSY = -26,
    NO_INPUT_VIDEO = -27,
    WINDOW_NOT_FOUND = -28,
    NOT_RUNNING = -29,
    ALREADY_IN_STATE = -31,
    UNKNOWN_ENCODER_ID = -33,
    UNKNOWN_RECORD_ID = -34,
    UNKNOWN_STREAM_ID = -35,
    EDID_CHECKSUM_WRONG = -41,
    HID_NOT_OPENED = -45,
};

} // namespace QVXSDK
