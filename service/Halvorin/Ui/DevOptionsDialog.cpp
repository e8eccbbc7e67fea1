#include "service/Halvorin/Ui/DevOptionsDialog.h"
#include "service/Halvorin/Core/ConfigRepository.h"
#include "service/Halvorin/Ui/TranslationManager.h"
#include "ui/MessageDialog.h"
#include "ui/widgets/BYCombobox.h"
#include <QApplication>
#include <QCheckBox>
#include <QLabel>
#include <QPushButton>

namespace {

constexpr struct {
    const char* name;
    const char* caption;
    const char* text;
    bool (ConfigRepository::*get)() const;
    void (ConfigRepository::*set)(bool);
} switches[] = {
    {"chkVerbose", "Logging:", "Enable Verbose Logging (Debug/Verbose)", &ConfigRepository::isBlackboxEnabled,
     &ConfigRepository::setBlackboxEnabled},
    {"chkShowMainWindow", "Startup:", "Auto-show Main Window on Startup", &ConfigRepository::isShowMainWindow,
     &ConfigRepository::setShowMainWindow},
    {"chkExitOnClose", "Closure:", "Exit Service when Main Window is closed",
     &ConfigRepository::isExitOnClose, &ConfigRepository::setExitOnClose},
    {"chkDevConsole", "UI:", "Show Developer Console (Action Log)", &ConfigRepository::isShowDevConsole,
     &ConfigRepository::setShowDevConsole},
};

} // namespace

DevOptionsDialog::DevOptionsDialog(QWidget* parent) : CompanionDialog(parent)
{
    setTitle("Developer Options");
    setMinimumWidth(350);
    const ConfigRepository& config = ConfigRepository::instance();
    QVBoxLayout* column = bodyColumn(4);
    const auto addCaptionedRow = [&](const QString& caption) {
        QHBoxLayout* row = addRow(column);
        addCaption(row, {}, caption)->setFixedSize(80, 32);
        return row;
    };
    for (const auto& option : switches) {
        auto* box = Build::add<QCheckBox>(addCaptionedRow(option.caption), option.name, "companionCheck");
        box->setText(option.text);
        box->setChecked((config.*option.get)());
        m_switches << box;
    }
    m_language = Build::add<BYCombobox>(addCaptionedRow("Language:"), "cbLanguage");
    m_language->setFixedHeight(32);
    m_language->addItem("Default (System)", "default");
    for (const QString& code : TranslationManager::availableLanguages()) m_language->addItem(code, code);
    m_language->setCurrentIndex(std::max(0, m_language->findData(config.getAppLanguage())));
    column->addSpacing(8);

    connect(addTextButton("btnOk", "OK", Primary), &QPushButton::clicked, this, &DevOptionsDialog::onSave);
    connect(addTextButton("btnCancel", "Cancel"), &QPushButton::clicked, this, &QDialog::reject);
    setFocus();
}

void DevOptionsDialog::onSave()
{
    ConfigRepository& config = ConfigRepository::instance();
    const QString language = m_language->currentData().toString();
    bool changed = language != config.getAppLanguage();
    for (int i = 0; i < m_switches.size(); ++i)
        changed |= m_switches[i]->isChecked() != (config.*switches[i].get)();
    if (changed) {
        for (int i = 0; i < m_switches.size(); ++i) (config.*switches[i].set)(m_switches[i]->isChecked());
        config.setAppLanguage(language);
        QApplication::setQuitOnLastWindowClosed(config.isExitOnClose());
        MessageDialog::inform(this, windowTitle(),
                              config.isSaved() ? "Settings saved successfully."
                                               : tr("DESKTOP_MANAGE_APPS_NOT_SAVED"));
    }
    accept();
}
