// A row in the list of an effect dialog. It shows the name of one plug-in and follows the language; the
// dialog puts its rows into an exclusive button group and shows the page of the checked one.
#pragma once
#include <QRadioButton>

class IPluginInterface;

class WidgetEffectFunctionItem : public QRadioButton {
    Q_OBJECT
public:
    // `plugin` must outlive the row.
    explicit WidgetEffectFunctionItem(IPluginInterface& plugin, QWidget* parent = nullptr);

    IPluginInterface& plugin() const { return m_plugin; }
    // The plug-in was pointed at a source, or its values have changed.
    virtual void refresh() {}

protected:
    bool hitButton(const QPoint& position) const override { return rect().contains(position); }

private:
    IPluginInterface& m_plugin;
};
