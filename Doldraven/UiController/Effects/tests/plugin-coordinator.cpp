// Which source the plug-ins are bound to, before, during and after a question or a change.
#include "Doldraven/UiController/Effects/PluginCoordinator.h"
#include "tests/ui/UiTest.h"
#include <QSignalSpy>

namespace {

struct Plugin : IPluginInterface {
    QString getPluginGuid() const override { return {}; }
    QString getName() const override { return {}; }
    QString getPluginVersion() const override { return {}; }
    int getPluginType() const override { return Video; }
    QWidget* getMainUiWidget() override { return nullptr; }
    void slotDeviceChanged(const PluginGraph&, const QString&, const QString& id, int) override
    {
        source = id;
    }
    void slotDeviceDelete() override { source.clear(); }
    void initSettingControllerPath(const QString&, const QString&) override {}
    QString getCurrentDeviceId() const override { return source; }
    bool isFunctionEnabled() const override { return true; }
    void slotUpdateUi() override {}
    void slotForceUpdateDeviceValue() override {}

    QString source;
};

class Coordinator : public PluginCoordinator<QString> {
public:
    Coordinator() : PluginCoordinator(&point) { setPlugins({&asked, &other}); }
    static void point(IPluginInterface& plugin, const QString& source)
    {
        plugin.slotDeviceChanged({}, {}, source, 0);
    }
    using PluginCoordinator::ask;
    using PluginCoordinator::Binding;

    QStringList sources() const { return {asked.source, other.source}; }

    Plugin asked, other;
};

TEST(PluginCoordinator, AQuestionLeavesNoTrace)
{
    Coordinator plugins;
    QStringList during;
    const auto ask = [&](const QString& source) {
        return plugins.ask(plugins.asked, source, [&](const IPluginInterface& plugin) {
            during = plugins.sources();
            return plugin.getCurrentDeviceId();
        });
    };
    EXPECT_EQ(ask("B"), "B");
    EXPECT_EQ(plugins.sources(), QStringList({"", ""}));

    QWidget dialog;
    dialog.show();
    plugins.showPages(&dialog, "A");
    const QSignalSpy refreshed(&plugins, &PluginPages::pagesOutdated);
    EXPECT_EQ(ask("B"), "B");
    EXPECT_EQ(during, QStringList({"B", "A"})) << "the other plug-in may wait for a reply from its camera";
    EXPECT_EQ(plugins.sources(), QStringList({"A", "A"}));
    EXPECT_TRUE(refreshed.isEmpty());
}

TEST(PluginCoordinator, AChangeReturnsToThePagesThatAreShown)
{
    Coordinator plugins;
    QStringList refreshed;
    QObject::connect(&plugins, &PluginPages::pagesOutdated, [&] { refreshed << plugins.sources(); });
    const auto change = [&](const QString& source) {
        const Coordinator::Binding binding(plugins, source);
        EXPECT_EQ(plugins.sources(), QStringList({source, source}));
    };
    change("B");
    EXPECT_EQ(plugins.sources(), QStringList({"B", "B"})) << "the camera's late replies would be lost";

    QWidget dialog;
    dialog.show();
    plugins.showPages(&dialog, "A");
    refreshed.clear();
    {
        const Coordinator::Binding outer(plugins, "B");
        change("C");
        EXPECT_EQ(plugins.sources(), QStringList({"B", "B"}));
        EXPECT_TRUE(refreshed.isEmpty());
        plugins.showPages(&dialog, "D");
        EXPECT_EQ(plugins.sources(), QStringList({"B", "B"})) << "the change is not finished";
    }
    EXPECT_EQ(refreshed, QStringList({"D", "D"}));

    dialog.hide();
    change("C");
    EXPECT_EQ(plugins.sources(), QStringList({"C", "C"}));
}

} // namespace
