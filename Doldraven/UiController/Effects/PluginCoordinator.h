// The common part of the coordinators of the audio and video plug-ins. A plug-in is one object for all
// sources, and reads and changes the one that it is bound to. Whoever needs a binding gets it from here:
//
//     showPages(dialog, source)        the pages in a dialog change this source until it closes
//     ask(plugin, source, question)    a question about any source binds one plug-in, which returns at once
//     const Binding binding(*this, source);
//                                      a change of any source binds all plug-ins, because one that changes a
//                                      value reports it to others
//
// When a Binding ends, the plug-ins return to the source whose pages are shown. Without pages they stay: a
// camera may report later what it supports, and its plug-in takes that as a report on the source that it is
// bound to.
#pragma once
#include "Doldraven/Interface/IPluginInterface.h"
#include <QPointer>
#include <QScopeGuard>
#include <QWidget>
#include <optional>

class PluginPages : public QObject {
    Q_OBJECT

signals:
    // The pages may show values of another source, or a plug-in offers something else now. Whoever shows them
    // refreshes them; the plug-ins are bound to their source again.
    void pagesOutdated();
};

template <class Source>
class PluginCoordinator : public PluginPages {
public:
    void showPages(const QWidget* dialog, const Source& source)
    {
        m_dialog = dialog;
        m_shown = source;
        if (m_bindings == 0) bindAll(source);
    }

protected:
    // Points a plug-in at a source. It neither shows nor applies values.
    using Bind = void (*)(IPluginInterface& plugin, const Source& source);

    explicit PluginCoordinator(Bind bind) : m_bind(bind) {}

    void setPlugins(const QList<IPluginInterface*>& plugins) { m_plugins = plugins; }
    const QList<IPluginInterface*>& allPlugins() const { return m_plugins; }
    // The source that all plug-ins are bound to.
    const std::optional<Source>& source() const { return m_source; }

    template <class Question>
    auto ask(IPluginInterface& plugin, const Source& source, const Question& question) const
    {
        m_bind(plugin, source);
        const auto goBack =
            qScopeGuard([&] { m_source ? m_bind(plugin, *m_source) : plugin.slotDeviceDelete(); });
        return question(std::as_const(plugin));
    }

    class Binding {
    public:
        Binding(PluginCoordinator& owner, const Source& source) : m_owner(owner), m_previous(owner.m_source)
        {
            ++m_owner.m_bindings;
            m_owner.bindAll(source);
        }
        ~Binding()
        {
            const bool isInner = --m_owner.m_bindings > 0;
            const bool arePagesShown = m_owner.m_dialog && !m_owner.m_dialog->isHidden();
            const auto& next = isInner ? m_previous : arePagesShown ? m_owner.m_shown : m_owner.m_source;
            if (next && next != m_owner.m_source) m_owner.bindAll(*next);
            if (!isInner) emit m_owner.pagesOutdated();
        }
        Q_DISABLE_COPY_MOVE(Binding)

    private:
        PluginCoordinator& m_owner;
        const std::optional<Source> m_previous;
    };

private:
    void bindAll(Source source)
    {
        m_source = source;
        for (IPluginInterface* plugin : std::as_const(m_plugins)) m_bind(*plugin, source);
    }

    const Bind m_bind;
    QList<IPluginInterface*> m_plugins;
    std::optional<Source> m_source;
    int m_bindings = 0; // that exist now

    QPointer<const QWidget> m_dialog; // the last one that has shown pages
    std::optional<Source> m_shown;    // and their source
};
