// The base class of all dialogs: a thin frame, a title bar that drags the dialog, a close button and a body.
// It centres itself over its parent's window whenever it is shown.
//
//   RenameDialog::RenameDialog(QWidget* parent) : FramelessDialog(parent)
//   {
//       setTitleId("LAB_RENAME");
//       auto* form = new QVBoxLayout(body());      // or m_ui.setupUi(body()) with a QWidget form
//       …
//       connect(addButton("btnOk", "LAB_OK", Primary), &QPushButton::clicked, this, &QDialog::accept);
//       connect(addButton("btnCancel", "LAB_BTN_CANCEL"), &QPushButton::clicked, this, &QDialog::reject);
//   }
//
// Object names: "content" (frame), "topWidget" (title bar), "title", "btnQuit", "body", "buttonRow".
// The close button and Escape call reject(). Enter presses the focused button, or else the primary one.
#pragma once
#include "platform/api.h"
#include <QDialog>
#include <QPointer>

class QHBoxLayout;
class QLabel;
class QPushButton;

class VC_API FramelessDialog : public QDialog {
    Q_OBJECT
public:
    enum ButtonRole { Normal, Primary };

    explicit FramelessDialog(QWidget* parent = nullptr);

    void setTitle(const QString& title);
    // Sets a title that follows the language.
    void setTitleId(const QString& id);
    void setCloseButtonVisible(bool visible);
    // Turn this off for a dialog that its owner places.
    void setCenterOnShow(bool center) { m_centerOnShow = center; }
    // Shows this dialog next to another one, which must stay in sight.
    void setNeighbour(const QWidget* neighbour) { m_neighbour = neighbour; }

    // The area between the title bar and the button row. It has no layout yet.
    QWidget* body() const { return m_body; }
    QWidget* titleBar() const { return m_titleBar; }
    // Appends a button to the right-aligned row below the body. The primary one is red and takes Enter.
    QPushButton* addButton(const QString& objectName, const QString& textId, ButtonRole role = Normal);

    // Centres a window over the window of `over` (over the screen if that is not shown), inside the screen
    // and no larger than what its panels leave free.
    static void centerOver(QWidget* window, const QWidget* over);

    void setVisible(bool visible) override;

protected:
    // Called after a change of language. Texts set with Texts::bind need no override.
    virtual void retranslate() {}
    QPushButton* closeButton() const { return m_closeButton; }

    void changeEvent(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void showEvent(QShowEvent* event) override;

private:
    void place();

    QPointer<const QWidget> m_neighbour;
    QWidget* m_titleBar;
    QLabel* m_title;
    QPushButton* m_closeButton;
    QWidget* m_body;
    QWidget* m_buttonRow;
    QString m_titleId;
    bool m_centerOnShow = true;
};
