// Annotations for ./test --tsan. GLib and GStreamer are not instrumented, so ThreadSanitizer misses some of
// their synchronisation and may report false races on objects passed to callbacks. tests/tsan covers their
// locks; these functions mark the other places where one thread releases an object and another acquires it:
//
//   g_signal_connect(element, "handoff", G_CALLBACK(onHandoff), vc::tsan::release(this));
//
//   static void onHandoff(GstElement*, GstBuffer* buffer, gpointer data)
//   {
//       const vc::tsan::Acquired<Source> self(data);
//       self->take(buffer);
//   }
//
//   gst_element_set_state(element, GST_STATE_NULL);   // from here on no callback runs
//   vc::tsan::acquire(this);
//
// What two threads use at the same time still needs a lock of its own, and that one is seen. In other
// builds all this costs nothing.
#pragma once
#ifdef __SANITIZE_THREAD__
#include <sanitizer/tsan_interface.h>
#endif

namespace vc::tsan {

// Call before passing it to GStreamer: earlier writes happen before the callback.
template <class T>
T* release(T* object)
{
#ifdef __SANITIZE_THREAD__
    __tsan_release(const_cast<void*>(static_cast<const void*>(object)));
#endif
    return object;
}

// Call after the last callback has returned: its writes happen before what follows.
template <class T>
T* acquire(T* object)
{
#ifdef __SANITIZE_THREAD__
    __tsan_acquire(const_cast<void*>(static_cast<const void*>(object)));
#endif
    return object;
}

// Hold for the duration of the callback.
template <class T>
class Acquired {
public:
    explicit Acquired(void* data) : m_object(acquire(static_cast<T*>(data))) {}
    ~Acquired() { release(m_object); }
    Acquired(const Acquired&) = delete;
    Acquired& operator=(const Acquired&) = delete;
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }

private:
    T* m_object;
};

} // namespace vc::tsan
