// Drives the maker's avatar program Mirthwell: starts it, sends it commands, and receives the rendered
// avatar, tracked points and its status. Plain C functions.
//
//     GatewayContext* gateway = nullptr;
//     CreateGateway(&gateway);
//     if (InitialAR(gateway, 0) == AR_OK) {
//         const GatewayCallback frames{reinterpret_cast<GatewayFunction*>(onFrame), user};
//         SetDataArriveCallback(gateway, &frames);
//         SetVRMFileW(gateway, L"/home/me/avatar.vrm", onLoaded, user);
//     }
//     ReleaseGateway(gateway);
//
// Any thread may call, but only one at a time may launch or release a gateway. The functions return an
// ArResult and wait for Mirthwell, but never longer than 30 s. Callbacks run on the gateway's threads; the
// data that they receive is valid until they return. They must not launch or release the gateway, because
// that waits for them. Mirthwell defines what modes, kinds and unnamed arguments mean.
#pragma once
#include "platform/api.h"
#include <stdint.h>
#include <wchar.h>

enum ArResult : int32_t {
    AR_OK = 0,
    AR_FAILED = int32_t(0x80004005),
    AR_INVALID_ARGUMENT = int32_t(0x80070057),
    AR_NOT_IMPLEMENTED = int32_t(0x80004001),
    AR_TOO_LARGE = int32_t(0x8007000E),
    AR_INVALID_STATE = int32_t(0x8007139F),
};

struct GatewayContext;

// ---- Callbacks

// Cast the function to this type; the signature that it really has is given where it is used.
typedef void GatewayFunction();
struct GatewayCallback {
    GatewayFunction* function;
    uint64_t user;
};

enum ArRequest : int32_t { AR_AVATAR_LOAD, AR_MOTION_LOAD, AR_THUMBNAIL, AR_SNAPSHOT };
enum ArStatus : int32_t {
    AR_DONE = 0,
    AR_REQUEST_FAILED = -1,
    AR_SAME_AVATAR = -2,
    AR_STILL_PENDING = -3,
    AR_BAD_REQUEST = -4,
    AR_NO_TABLE = -5,
};

// The end of a request. SetVRMFileWithSnapshot, thumbnails and snapshots pass an ImageCompletionRecord.
typedef void CompletionFunction(const void* record, uint64_t user);
struct CompletionRecord {
    ArRequest kind;
    ArStatus status;
    CompletionFunction* function;
    uint64_t user;
};
struct ImageCompletionRecord {
    ArRequest kind;
    ArStatus status;
    uint32_t width, height, size, reserved;
    const void* pixels; // four bytes each, top row first; valid until the next image of this kind
    CompletionFunction* function;
    uint64_t user;
};

// ---- Values, as they lie in memory

struct ArVector {
    int32_t fields[3];
};
struct ArVmc {
    int32_t fields[6];
};
struct ArPerfectSync {
    int32_t isOn, status, blocks[3][4], last;
};
struct ArAccessoryInfo {
    uint8_t value[16];
    int32_t number;
};

struct ArAccessoryGroup {
    uint8_t bytes[32];
};
struct ArAccessory {
    uint16_t name[64]; // UTF-16
    uint32_t dataLength;
    uint8_t reserved[8];
    ArAccessoryInfo info;
    const uint8_t* data;
};
struct ArAccessoryTable {
    int32_t groupCount, accessoryCount;
    const ArAccessoryGroup* groups;
    const int32_t* accessoriesPerGroup;
    const ArAccessory* accessories;
};

extern "C" {

// ---- Life cycle

// `*gateway` must be null.
VC_API int CreateGateway(GatewayContext** gateway);
// These end the Mirthwell that this gateway started before, start another and wait until it is ready. Without
// a path it is searched in PATH.
VC_API int InitialAR(GatewayContext*, int64_t size);
VC_API int InitialAREx(GatewayContext*, int64_t size, const char* program);
// The same without the wait. Mirthwell draws into the X11 window `parent`, or opens its own if that is 0.
VC_API int InitialAREmbedW(GatewayContext*, const wchar_t* program, unsigned long parent, int backgroundColor,
                           int deviceIndex, int disableBackgroundImage);
VC_API int InitialAREmbedWithWindowParam(GatewayContext*, const wchar_t* program, unsigned long parent,
                                         int screenWidth, int screenHeight, int backgroundColor, int reserved,
                                         int deviceIndex, int disableBackgroundImage);
// Both end Mirthwell, wait for running callbacks and free the gateway.
VC_API int ReleaseGateway(GatewayContext*);
VC_API int ReleaseGatewayEmbed(GatewayContext*);

// ---- Callbacks: a later one replaces the earlier

// void (const void* pixels, uint32_t size, uint64_t heightAndWidth, uint32_t format, uint64_t user)
VC_API int SetDataArriveCallback(GatewayContext*, const GatewayCallback*);
// void (uint32_t handle, uint64_t user)
VC_API int SetD3D11TexArriveCallback(GatewayContext*, const GatewayCallback*);
// void (const void* points, uint32_t count, uint64_t user); eight bytes for each point
VC_API int SetLandmarkCallback(GatewayContext*, const GatewayCallback*);
VC_API int SetBodyCallback(GatewayContext*, const GatewayCallback*);
VC_API int SetHandsCallback(GatewayContext*, const GatewayCallback*);
// void (const int32_t event[4], uint64_t user)
VC_API int SetMouseEventCallback(GatewayContext*, const GatewayCallback*);

// ---- Commands that are only sent: see commands.def

#define AR_PARAMETERS(...) __VA_OPT__(, ) __VA_ARGS__
#define COMMAND(name, code, parameters, ...)                                                                 \
    VC_API int name(GatewayContext* gateway AR_PARAMETERS parameters);
#include "helpers/QorvARGateway/commands.def"
#undef COMMAND

// ---- Other commands

// Passes a frame of at most 3840 x 2160 to Mirthwell while the video source is 0; drops it while Mirthwell is
// busy.
VC_API int FeedVideoData(GatewayContext*, const void* frame, unsigned length, int64_t value, int a, int b);
VC_API int FeedExternalLandmarks(GatewayContext*); // only checks that the AR model takes them
VC_API int ResizeEmbededWindow(GatewayContext*, int width, int height, int p3);
VC_API int SetAvatarSupportedExpressionValue(GatewayContext*, const char* name, int value);
VC_API int SetAvatarAccessoriesInfo(GatewayContext*, const wchar_t* name, const ArAccessoryInfo* info);
VC_API int SetFilterParam(const void*);

// These return when Mirthwell has taken the request. Its outcome is reported to the callback, which also
// learns of an invalid request.
VC_API int SetVRMFileW(GatewayContext*, const wchar_t* path, CompletionFunction*, uint64_t user);
VC_API int SetVRMFileWithSnapshot(GatewayContext*, const wchar_t* path, CompletionFunction*, uint64_t user);
VC_API int LoadBVHFileW(GatewayContext*, const wchar_t* path, CompletionFunction*, uint64_t user);
VC_API int GenerateThumbnailW(GatewayContext*, const wchar_t* path, int width, int height, int mode,
                              CompletionFunction*, uint64_t user);
VC_API int SnapshotRGBA32(GatewayContext*, CompletionFunction*, uint64_t user);

// ---- Values that were set, or that Mirthwell last reported

VC_API int GetCurrVideoSource(GatewayContext*, int* source);
VC_API int GetCurrARModel(GatewayContext*, int* model);
VC_API int GetCurrentAvatarPoseSrc(GatewayContext*, int* source);
VC_API int GetCurrentCameraParam(GatewayContext*, ArVector* first, ArVector* second);
VC_API int GetAvatarExpression(GatewayContext*, int type, int* value);
VC_API int GetAvatarMotionRange(GatewayContext*, int kind, int* value);
VC_API int GetEyeLook(GatewayContext*, int* mode, ArVector* target);   // `target` may be null
VC_API int GetEyeBrowsMode(GatewayContext*, int* mode, int values[2]); // `values` may be null
VC_API int GetAvatarPosition(GatewayContext*, ArVector* position);
VC_API int GetAvatarPoseCtrl(GatewayContext*, int* control);
VC_API int GetPoseBodyParam(GatewayContext*, unsigned values[2]);
VC_API int GetVMCParam(GatewayContext*, ArVmc* parameters); // leaves the first field untouched
VC_API int GetPerfectSyncBlendShapeStatus(GatewayContext*, ArPerfectSync* status);

// The expressions of the avatar, known a moment after it was loaded. `names` has one null pointer for each;
// the texts and the accessory table are valid until the next avatar is loaded.
VC_API int GetAvatarSupportedExpressionCount(GatewayContext*);
VC_API int GetAvatarSupportedExpressionList(GatewayContext*, const char** names);
VC_API int GetAvatarSupportedExpressionValue(GatewayContext*, const char* name, int* value);
VC_API int GetAvatarAccessoriesInfos(GatewayContext*, const ArAccessoryTable** table);
}
