// For ./test --tsan, preloaded by build/tsan/env. GLib's locks and GStreamer's reference counts use atomics
// that ThreadSanitizer cannot see, so it would report every buffer that crosses threads as a race. This
// library annotates the ordering they provide and suppresses nothing. Main loops and signals are annotated
// with platform/tsan.h.
#include <cstdlib>
#include <dlfcn.h>
#include <glib.h>
#include <gst/gst.h>
#include <sanitizer/tsan_interface.h>

namespace {

template <class Function>
Function next(Function, const char* name)
{
    void* symbol = dlsym(RTLD_NEXT, name);
    if (!symbol) std::abort();
    return reinterpret_cast<Function>(symbol);
}

#define NEXT(name) static const auto call = next(&::name, #name)

// Acquire and release, like an atomic read-modify-write of a counter.
void counted(void* object)
{
    __tsan_release(object);
    __tsan_acquire(object);
}

} // namespace

extern "C" {

void g_mutex_lock(GMutex* mutex)
{
    NEXT(g_mutex_lock);
    call(mutex);
    __tsan_acquire(mutex);
}

gboolean g_mutex_trylock(GMutex* mutex)
{
    NEXT(g_mutex_trylock);
    const gboolean locked = call(mutex);
    if (locked) __tsan_acquire(mutex);
    return locked;
}

void g_mutex_unlock(GMutex* mutex)
{
    NEXT(g_mutex_unlock);
    __tsan_release(mutex);
    call(mutex);
}

void g_cond_wait(GCond* condition, GMutex* mutex)
{
    NEXT(g_cond_wait);
    __tsan_release(mutex);
    call(condition, mutex);
    __tsan_acquire(mutex);
}

gboolean g_cond_wait_until(GCond* condition, GMutex* mutex, gint64 end)
{
    NEXT(g_cond_wait_until);
    __tsan_release(mutex);
    const gboolean signalled = call(condition, mutex, end);
    __tsan_acquire(mutex);
    return signalled;
}

void g_async_queue_push(GAsyncQueue* queue, gpointer data)
{
    NEXT(g_async_queue_push);
    __tsan_release(queue);
    call(queue, data);
}

gpointer g_async_queue_pop(GAsyncQueue* queue)
{
    NEXT(g_async_queue_pop);
    gpointer data = call(queue);
    __tsan_acquire(queue);
    return data;
}

void g_object_unref(gpointer object)
{
    NEXT(g_object_unref);
    counted(object);
    call(object);
}

void gst_object_unref(gpointer object)
{
    NEXT(gst_object_unref);
    counted(object);
    call(object);
}

void gst_mini_object_unref(GstMiniObject* object)
{
    NEXT(gst_mini_object_unref);
    counted(object);
    call(object);
}

GstFlowReturn gst_buffer_pool_acquire_buffer(GstBufferPool* pool, GstBuffer** buffer,
                                             GstBufferPoolAcquireParams* parameters)
{
    NEXT(gst_buffer_pool_acquire_buffer);
    const GstFlowReturn result = call(pool, buffer, parameters);
    if (result == GST_FLOW_OK) __tsan_acquire(*buffer);
    return result;
}

} // extern "C"
