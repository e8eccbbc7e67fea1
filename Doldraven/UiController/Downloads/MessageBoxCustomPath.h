// Asks where a firmware package is to be saved. The chosen folder becomes the default for the next time, also
// if the user then cancels.
//
//   auto* box = new MessageBoxCustomPath(window);
//   box->setPath({});                                   offers the folder of the last time
//   connect(box, &QDialog::accepted, this, [=, this] { download(box->getPath()); });
//   PanelWidgets::openAndDelete(box);
#pragma once
#include "ui/FramelessDialog.h"
#include <functional>

class ElidedLabel;

class MessageBoxCustomPath : public FramelessDialog {
    Q_OBJECT
public:
    explicit MessageBoxCustomPath(QWidget* parent);

    // Falls back to the folder of the last time, the save folder and the videos folder if `path` is no
    // folder. That is found out on a worker; the dialog cannot be accepted before.
    void setPath(const QString& path);
    const QString& getPath() const { return m_path; }

private:
    void choosePath();
    // Calls `find` on a worker. Explains a result other than `chosen`, unless that is empty.
    void useFolderFrom(std::function<QString()> find, const QString& chosen = {});

    QString m_path;
    int m_lastSearch = 0; // the user may choose another folder while a dead drive is being waited for
    ElidedLabel* m_pathLabel;
    QPushButton* m_ok;
    QLabel* m_error;
};
