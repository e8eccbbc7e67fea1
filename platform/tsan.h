// Annotations for ./test --tsan. GLib and GStreamer are not instrumented, so ThreadSanitizer misses some of
// their synchronisation and may report false races on objects passed to callbacks. tests/tsan covers their
// locks; these functions mark other hand-overs:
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

// Call before passing it to GStreamer: earlier writes happen before the callback.
template <class T>
T* handOver(T* object)
{
#ifdef __SANITIZE_THREAD__
    __tsan_release(const_cast<void*>(static_cast<const void*>(object)));
#endif
    return object;
}

// Call after the last callback has returned: its writes happen before what follows.
template <class T>
T* takeBack(T* object)
{
#ifdef __SANITIZE_THREAD__
    __tsan_acquire(const_cast<void*>(static_cast<const void*>(object)));
#endif
    return object;
}

// Hold for the duration of the callback.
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
