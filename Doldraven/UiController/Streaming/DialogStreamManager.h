// Keeps custom RTMP servers and streams to one of them. They are also targets of the streaming page, which
// streams to several at once.
//
//   const auto start = [&](const QString& url, const QString& key, int bitRate) { return …; };
//   DialogStreamManager dialog(start, window);
//   dialog.exec(); // accepted once the stream has been started
#pragma once
#include "ui/FramelessDialog.h"
#include <functional>

class QButtonGroup;
class QLineEdit;
class QListWidget;
class QStackedWidget;
class WidgetStreamListItem;

class DialogStreamManager : public FramelessDialog {
    Q_OBJECT
public:
    // Returns false if no stream can be started.
    using StartStream = std::function<bool(const QString& url, const QString& key, int bitRate)>;

    DialogStreamManager(StartStream startStream, QWidget* parent);

protected:
    void showEvent(QShowEvent* event) override;

private:
    void createSelectPage();
    void createEditPage();
    void showPage(int index);
    void loadProfile(const QString& wanted);
    WidgetStreamListItem* chosenRow() const;

    // An empty id adds a server.
    void startEdit(const QString& id);
    void confirmEdit();
    void cancelEdit();
    void deleteProfile(const QString& id);
    void startStream();
    void checkEnableConfirm();

    const StartStream m_startStream;
    QStackedWidget* m_pages;
    QListWidget* m_list;
    QButtonGroup* m_rows;
    QLineEdit *m_channel, *m_url, *m_key;
    QLabel* m_urlWarning;
    QPushButton *m_start, *m_add, *m_confirm, *m_cancel;
    QString m_editId;
    int m_bitRate = 0;
};
