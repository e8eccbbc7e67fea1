// The settings page that renames the virtual camera. The renaming tool does it, since the name must reach the
// process that offers the camera to other programs. The name is stored when the tool has succeeded.
#pragma once
#include <QProcess>
#include <QWidget>

class QLabel;
class QLineEdit;

class WidgetAboutVirtualCamPage : public QWidget {
    Q_OBJECT
public:
    explicit WidgetAboutVirtualCamPage(QWidget* parent = nullptr);

protected:
    void showEvent(QShowEvent* event) override;

private:
    void showStoredName();
    void rename();
    void finish(bool renamed);

    QLineEdit* m_name;
    QLabel* m_error;
    QString m_newName;
    QProcess m_tool;
};
