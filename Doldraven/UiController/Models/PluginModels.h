// Downloads the files that an effect needs but that are not installed with it, such as trained models, puts
// them in place, and lets the plug-in remove them. One per plug-in, on the GUI thread. An installation goes
// on when the window that started it is closed, and it puts all files in place or leaves nothing behind.
//
//   PluginModels& models = PluginModels::of(plugin);
//   connect(&models, &PluginModels::changed, this, [&] { show(models.state(), models.persent()); });
//   models.install();
#pragma once
#include "Doldraven/Interface/IPluginInterface.h"
#include "web/downloadFunction.h"

class PluginModels : public QObject {
    Q_OBJECT
public:
    enum class State {
        NotSupported, // this computer cannot run the effect
        Missing,
        Downloading,
        Finishing, // the files are being put in place, or removed after a failure
        Installed,
        RemovalPending, // until the program ends
    };

    static PluginModels& of(IPluginInterface& plugin);
    static bool isAnyDownloading();
    static void cancelAll();

    State state() const;
    // Whether the effect has what it needs.
    bool isUsable() const { return state() == State::Installed || state() == State::RemovalPending; }
    int persent() const { return m_persent; }
    // Why the last request failed, as a sentence for the user; otherwise empty.
    const QString& failure() const { return m_failure; }

    void install();
    void cancelInstallation();
    void remove();
    void cancelRemoval();

signals:
    void changed();

private:
    explicit PluginModels(IPluginInterface& plugin);
    ~PluginModels() override;
    void finish(bool isComplete, QFuture<void> downloadEnd);

    IPluginInterface& m_plugin;
    downloadFunction m_downloader;
    QList<DownloadDetail> m_packages; // of the running installation
    std::optional<State> m_step;      // of the running installation
    int m_persent = 0;
    bool m_isRemovalPending = false;
    QString m_failure;
};
