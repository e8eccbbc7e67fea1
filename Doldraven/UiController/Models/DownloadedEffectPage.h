// Stands in for the page of an effect whose files are downloaded: the card alone until the files are there,
// then the plug-in's own page above it.
#pragma once
#include <QWidget>

class IPluginInterface;
class WidgetDownloadModelItem;

class DownloadedEffectPage : public QWidget {
    Q_OBJECT
public:
    explicit DownloadedEffectPage(IPluginInterface& plugin, QWidget* parent = nullptr);

    // The plug-in was pointed at another source.
    void refresh();

private:
    IPluginInterface& m_plugin;
    WidgetDownloadModelItem* m_card;
    QWidget* m_page = nullptr; // null until the files are there
};
