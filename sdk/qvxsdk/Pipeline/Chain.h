// Builds a linear chain of elements:
//
//     Chain chain(bin);
//     GstElement* const source = chain.add("proxysrc");
//     chain.add("queue");
//     chain.addCaps(caps);
//     if (!chain.isComplete()) return CREATE_FAILED;
//
// Each element is added to the bin and linked after the previous one. The first failure is logged; later
// elements are not created, and add() returns null for them.
#pragma once
#include <gst/gst.h>
#include <string>
#include <vector>

namespace QVXSDK {

class Chain {
public:
    explicit Chain(GstElement* bin, GstElement* last = nullptr) : mBin(bin), mLast(last) {}

    GstElement* add(const std::string& factory);
    bool add(GstElement* element);      // an existing element; the bin takes ownership
    GstElement* addCaps(GstCaps* caps); // a "capsfilter"; takes ownership of the caps
    // Both hold `maxBuffers` and drop the oldest when full, so upstream never blocks.
    GstElement* addQueue(unsigned maxBuffers);
    GstElement* addProxySrc(unsigned maxBuffers);
    // A queue that keeps errors of its branch from propagating upstream.
    GstElement* addSafeQueue(unsigned maxBuffers);
    bool link(GstElement* next); // to an element of the bin; add() continues after it
    GstElement* last() const { return mLast; }
    bool isComplete() const { return mComplete; }
    const std::vector<GstElement*>& elements() const { return mElements; } // what was created here
    void play(); // syncs their state with the bin, downstream first

    // Stops the elements, upstream first, and removes them from the bin.
    void drop();

private:
    GstElement* const mBin;
    GstElement* mLast;
    bool mComplete = true;
    std::vector<GstElement*> mElements;
};

// Logs and returns null for invalid caps.
GstCaps* parseCaps(const std::string& text);

// Exposes the element's pad on the bin.
bool addGhostPad(GstElement* bin, GstElement* element, const char* name);

} // namespace QVXSDK
