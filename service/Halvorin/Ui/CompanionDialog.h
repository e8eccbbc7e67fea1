// The base class of Halvorin's windows, with shorthands for their controls.
//
// Texts come from tr(), not from Texts::bind(), so that a translation file beside the program reaches them.
// The language does not change while the service runs.
#pragma once
#include "ui/Build.h"
#include "ui/FramelessDialog.h"

class QLineEdit;
class QPlainTextEdit;

class CompanionDialog : public FramelessDialog {
    Q_OBJECT
public:
    using FramelessDialog::FramelessDialog;

    // Shows the window in front of the others, also if it was minimised.
    void present();

protected:
    // Makes this a window with its own entry in the task bar. It is centred once and then keeps its place.
    void makeStandalone();
    void makeResizable(const QSize& initialSize);
    QVBoxLayout* bodyColumn(int spacing = 8);
    QPushButton* addTextButton(const QString& name, const QString& text, ButtonRole role = Normal);

    // Each of these appends a control to a layout. Labels show plain text only.
    static QHBoxLayout* addRow(QBoxLayout* layout, int spacing = 8);
    static QLabel* addLabel(QBoxLayout* layout, const QString& name, const QString& text = {},
                            const char* cssClass = "rowName");
    static QLabel* addCaption(QBoxLayout* layout, const QString& name, const QString& text);
    static QLineEdit* addField(QBoxLayout* layout, const QString& name, const QString& text = {});
    static QPushButton* addPushButton(QBoxLayout* layout, const QString& name, const QString& text);
    static QPushButton* addIconButton(QBoxLayout* layout, const QString& name, const QIcon& icon);
    static QPlainTextEdit* addCodeView(QBoxLayout* layout, const QString& name);
};
