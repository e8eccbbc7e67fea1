// For ./test --tsan. ThreadSanitizer does not see all that orders threads inside GLib and GStreamer, which
// are not built with it, and may call an object that a callback takes over a race. The locks it is told about
// (tests/tsan); where something else passes an object on, these mark it:
//
//   g_signal_connect(element, "handoff", G_CALLBACK(onHandoff), vc::handOver(this));
//
//   static void onHandoff(GstElement*, GstBuffer* buffer, gpointer data)
//   {
//       const vc::TakenOver<Source> self(data);
//       self->take(buffer);
//   }
//
//   gst_element_set_state(element, GST_STATE_NULL);   // from here on no callback runs
//   vc::takeBack(this);
//
// What two threads use at the same time still needs a lock of its own, and that one is seen. In other
// builds all this costs nothing.
#pragma once
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace vc {

// Before GStreamer gets it: what was written to it so far belongs to the callback.
template <class T>
T* handOver(T* object)
{
#ifdef __SANITIZE_THREAD__
    __tsan_release(const_cast<void*>(static_cast<const void*>(object)));
#endif
    return object;
}

// After the last callback ended: what callbacks wrote belongs to us again.
template <class T>
T* takeBack(T* object)
{
#ifdef __SANITIZE_THREAD__
    __tsan_acquire(const_cast<void*>(static_cast<const void*>(object)));
#endif
    return object;
}

// In the callback, for as long as it runs.
template <class T>
class TakenOver {
public:
    explicit TakenOver(void* data) : m_object(takeBack(static_cast<T*>(data))) {}
    ~TakenOver() { handOver(m_object); }
    TakenOver(const TakenOver&) = delete;
    TakenOver& operator=(const TakenOver&) = delete;
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }

private:
    T* m_object;
};

} // namespace vc
