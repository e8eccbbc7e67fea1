// The same for Qt, whose event queue and thread pool use futexes that ThreadSanitizer cannot see. Each call
// that is handed to another thread is ordered after its own sender and nothing else, so real races still
// show. Programs without Qt load this library too; it therefore finds Qt's functions at run time.
#include <QObject>
#include <QThreadPool>
#include <dlfcn.h>
#include <sanitizer/tsan_interface.h>

namespace {

using QtPrivate::QSlotObjectBase;

// A member function takes its object as the first argument.
template <class Signature>
Signature* qtFunction(const char* mangledName)
{
    void* symbol = dlsym(RTLD_NEXT, mangledName);
    if (!symbol) std::abort();
    return reinterpret_cast<Signature*>(symbol);
}

class QueuedCall : public QSlotObjectBase {
public:
    explicit QueuedCall(QSlotObjectBase* call) : QSlotObjectBase(&run), call_(call) { __tsan_release(call); }

private:
    static void run(int operation, QSlotObjectBase* base, QObject* receiver, void** arguments, bool*)
    {
        auto* const self = static_cast<QueuedCall*>(base);
        __tsan_acquire(self->call_);
        if (operation == Call) self->call_->call(receiver, arguments);
        if (operation != Destroy) return;
        self->call_->destroyIfLastRef();
        delete self;
    }

    QSlotObjectBase* const call_;
};

} // namespace

bool QMetaObject::invokeMethodImpl(QObject* object, QSlotObjectBase* call, Qt::ConnectionType type,
                                   void* result)
{
    static const auto invoke = qtFunction<bool(QObject*, QSlotObjectBase*, Qt::ConnectionType, void*)>(
        "_ZN11QMetaObject16invokeMethodImplEP7QObjectPN9QtPrivate15QSlotObjectBaseEN2Qt14ConnectionTypeEPv");
    return invoke(object, new QueuedCall(call), type, result);
}

void QThreadPool::start(std::function<void()> function, int priority)
{
    static const auto start = qtFunction<void(QThreadPool*, std::function<void()>, int)>(
        "_ZN11QThreadPool5startESt8functionIFvvEEi");
    static const auto threadLimit =
        qtFunction<int(const QThreadPool*)>("_ZNK11QThreadPool14maxThreadCountEv");
    auto* const job = new std::function<void()>(std::move(function));
    __tsan_release(job);
    const auto run = [this, job, isSerial = threadLimit(this) == 1] {
        __tsan_acquire(job);
        if (isSerial) __tsan_acquire(this);
        (*job)();
        delete job;
        __tsan_release(this);
    };
    start(this, run, priority);
}

bool QThreadPool::waitForDone(int milliseconds)
{
    static const auto wait = qtFunction<bool(QThreadPool*, int)>("_ZN11QThreadPool11waitForDoneEi");
    const bool done = wait(this, milliseconds);
    if (done) __tsan_acquire(this);
    return done;
}
