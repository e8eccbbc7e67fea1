// Elements that follow each other, built in one go:
//
//     Chain chain(bin);
//     GstElement* const source = chain.add("proxysrc");
//     chain.add("queue");
//     chain.addCaps(caps);
//     if (!chain.isComplete()) return CREATE_FAILED;
//
// Each element goes into the bin and is linked behind the one before it. What is missing or does not fit is
// logged once; the elements after it are not created any more, and add() answers null for them.
#pragma once
#include <gst/gst.h>
#include <string>
#include <vector>

namespace QVXSDK {

class Chain {
public:
    explicit Chain(GstElement* bin, GstElement* last = nullptr) : mBin(bin), mLast(last) {}

    GstElement* add(const std::string& factory);
    bool add(GstElement* element);      // one that was made elsewhere; the bin takes it over
    GstElement* addCaps(GstCaps* caps); // a "capsfilter"; takes the caps over
    // Both hold `maxBuffers` and drop the oldest when they are full: what comes before never waits.
    GstElement* addQueue(unsigned maxBuffers);
    GstElement* addProxySrc(unsigned maxBuffers);
    // A queue for a branch that may fail alone: what comes before it goes on.
    GstElement* addSafeQueue(unsigned maxBuffers);
    bool link(GstElement* next); // to one that exists; add() goes on behind it
    GstElement* last() const { return mLast; }
    bool isComplete() const { return mComplete; }
    const std::vector<GstElement*>& elements() const { return mElements; } // what was created here
    void
    play(); // brings them to the state of the bin, from the end, so that none meets one that does not run

    // Stops them, the first one first, and takes them out of the bin.
    void drop();

private:
    GstElement* const mBin;
    GstElement* mLast;
    bool mComplete = true;
    std::vector<GstElement*> mElements;
};

// Null with a log line when it is no caps.
GstCaps* parseCaps(const std::string& text);

// A bin's pad that stands for the element's.
bool addGhostPad(GstElement* bin, GstElement* element, const char* name);

} // namespace QVXSDK
