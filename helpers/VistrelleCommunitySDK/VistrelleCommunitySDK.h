// Cross-process signalling between the two ends of the virtual camera: the sink in the producing program, and
// the sources in its clients. Both use the camera's name as community id. Only state travels here; frames go
// through platform/channel/stream.h.
//
// Everything a role publishes ends with its process, so each end notices at once when the other is gone. An
// instance has one role at a time and is used by one thread at a time.
#pragma once
#include "platform/api.h"
#include <cstdint>

#ifndef GUID_DEFINED
#define GUID_DEFINED
struct GUID {
    uint32_t Data1;
    uint16_t Data2;
    uint16_t Data3;
    uint8_t Data4[8];
};
#endif

enum VISTRELLE_COMMUNITY_STATE : int32_t {
    VISTRELLE_COMMUNITY_STATE_IDLE = 0,
    VISTRELLE_COMMUNITY_STATE_RUNNING = 1,
    VISTRELLE_COMMUNITY_STATE_FORMAT_CHANGED = 2, // a source tells the sink to read the video info again
};

enum VISTRELLE_ERROR_CODE : int32_t {
    VISTRELLE_ERROR_CODE_SUCCESS = 0,
    VISTRELLE_ERROR_CODE_FAIL = -1,            // another sink with this id runs, or there is no memory
    VISTRELLE_ERROR_CODE_NOT_INITIALIZED = -2, // this instance does not play that role
    VISTRELLE_ERROR_CODE_NOT_ATTACHED = -3,    // the other end does not run
    VISTRELLE_ERROR_CODE_HAVE_INITIALIZED = -8,
};

struct VistrelleVideoInfo {
    int32_t nWidth;
    int32_t nHeight;
    int32_t nFrameTimeInterval; // 100 ns
    int32_t m_nDefaultFormatType;
};

// The order of the virtual functions is part of the ABI.
class IVistrelleCommunitySinkControl {
public:
    virtual VISTRELLE_ERROR_CODE initSinkSharedMemoryId(const char* strCommunityId) = 0;
    virtual VISTRELLE_ERROR_CODE uninitSinkSharedMemory() = 0;
    virtual VISTRELLE_ERROR_CODE getSinkSelfState(VISTRELLE_COMMUNITY_STATE& state) = 0;
    virtual VISTRELLE_ERROR_CODE setSinkSelfState(VISTRELLE_COMMUNITY_STATE state) = 0;
    // IDLE when no source runs.
    virtual VISTRELLE_ERROR_CODE getSourceState(VISTRELLE_COMMUNITY_STATE& state) = 0;
    virtual VISTRELLE_ERROR_CODE getSourceVideoInfo(VistrelleVideoInfo& info) = 0;
    virtual VISTRELLE_ERROR_CODE getOpenSettingPage(bool& requested) = 0; // true once for each request
    // `occupied` once for each report; `processId` is the source that started last, 0 if none did.
    virtual VISTRELLE_ERROR_CODE isSourceOccupied(bool& occupied, int& processId) = 0;
    virtual VISTRELLE_ERROR_CODE openOtherSinkSettingPage(const char* strCommunityId) = 0; // needs no role
    virtual ~IVistrelleCommunitySinkControl() = default;
};

class IVistrelleCommunitySourceControl {
public:
    virtual VISTRELLE_ERROR_CODE initSourceSharedId(const char* strCommunityId) = 0;
    virtual VISTRELLE_ERROR_CODE uninitSourceSharedMemory() = 0;
    virtual VISTRELLE_ERROR_CODE getSinkState(VISTRELLE_COMMUNITY_STATE& state) = 0;
    virtual VISTRELLE_ERROR_CODE setSinkState(VISTRELLE_COMMUNITY_STATE state) = 0;
    virtual VISTRELLE_ERROR_CODE setSourceSelfState(VISTRELLE_COMMUNITY_STATE state) = 0;
    virtual VISTRELLE_ERROR_CODE setSourceVideoInfo(VistrelleVideoInfo info) = 0;
    virtual VISTRELLE_ERROR_CODE showOpenSettingPage() = 0;
    virtual VISTRELLE_ERROR_CODE showSourceOccupied() = 0;
    virtual VISTRELLE_ERROR_CODE setOccupiedId(int processId) = 0;

protected:
    ~IVistrelleCommunitySourceControl() = default; // disposeVistrelleCommunityInstance ends the instance
};

inline constexpr GUID IID_IVistrelleCommunitySinkControl = {
    0xdbbafbf2, 0xac0c, 0x4fc8, {0x9c, 0x7f, 0x08, 0x9d, 0x65, 0x94, 0x19, 0xba}};
inline constexpr GUID IID_IVistrelleCommunitySourceControl = {
    0x0b8a1686, 0x45a1, 0x4e46, {0x84, 0x70, 0x50, 0x82, 0xf3, 0xb2, 0xa7, 0xec}};

extern "C" {
VC_API void* createVistrelleCommunityInstance();
// Gets the instance's interface with that id, valid until the instance is disposed. Returns false for an
// unknown id.
VC_API bool queryVistrelleCommunityInterface(void* instance, const GUID* iid, void** out);
VC_API void disposeVistrelleCommunityInstance(void* instance); // ends its role too
}
