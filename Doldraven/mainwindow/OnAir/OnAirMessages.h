// The messages and questions of recording and streaming. No call blocks: a dialog with its own event loop
// would keep the controllers from finishing a file while it is open. Callbacks run only on consent.
#pragma once
#include "Doldraven/Manager/Output/OutputResult.h"
#include "Doldraven/Manager/Output/StreamTargetInfo.h"
#include "Doldraven/mainwindow/MessageBoxes.h"
#include "Doldraven/mainwindow/OnAir/OutputRules.h"
#include <functional>

class DialogMsgForSnapshot;
class MessageDialog;
class StreamAddresses;
struct CloudResult;

class OnAirMessages : public QObject {
    Q_OBJECT

public:
    using Callback = std::function<void()>;

    explicit OnAirMessages(QWidget* window);

    void setNoticeAnchor(QWidget* anchor) { m_noticeAnchor = anchor; }
    // Rejects every open dialog.
    void dismissAll();

    void showSavedNotice(const QString& folder);
    void showRecordError(const OutputResult& result);
    void showRecordPathErrorMsg();
    void showFailure(const char* textId);
    void showSourceRecordEnded(const QString& graphId, const QString& deviceId);
    void showDiskTooSlow(); // during the recording, and showRecordGap() after it
    void showRecordGap();
    void showStillSaving(); // does nothing while it is shown
    void closeStillSaving();
    void showLowSpaceWarning(bool cardToo);
    // Both offer to change the save folder, and call back once another one is stored.
    void showDiskFull(bool cardToo, Callback folderChanged);
    void showFolderMissing(Callback folderChanged);
    void closeFolderOffer(); // either of the two, or showRecordPathErrorMsg()
    bool offersFolder() const;

    // Either answer calls back. Returns null while the same question is open.
    MessageDialog* askCardRecording(std::function<void(bool useCard, bool askAgain)> answered);
    void confirmWithoutCard(CardState problem, Callback confirmed);
    void closeCardQuestion(); // either of the two, without an answer
    void showCardProblem(CardState problem);

    void showAv1Refusal(bool record);
    void warn(const char* textId) { m_boxes.warn(textId); }
    // Does nothing while the same question is open.
    void confirmStreamStart(const QList<StreamTargetInfo>& targets, Callback confirmed);
    // Some platforms may not take HDR. Calls back at once when there is none among the targets.
    void confirmHdrStream(const QList<StreamTargetInfo>& targets, Callback confirmed);
    void showStreamError(const OutputResult& result);

    // Linked accounts. The first two boxes close by themselves when `addresses` is destroyed, without calling
    // back. Shown until all addresses are fetched, unless that is quick.
    void showStreamPreparation(StreamAddresses* addresses, Callback cancelled);
    // Some targets have an address. The answer is QDialog::Accepted to start those, MessageDialog::TryAgain
    // or QDialog::Rejected.
    void askIncompleteStart(StreamAddresses* addresses, std::function<void(int answer)> answered);
    void showNoStreamAddress(const CloudResult& failure);

signals:
    void folderOfferChanged(); // see offersFolder()
    void openSettingPage();
    void openRecordPage();
    void openMultiCdnPage();

private:
    void showWithLinks(const QString& text, QStringList links = {}, MessageDialog* box = nullptr);
    MessageDialog* createFolderOffer(const QString& title);
    void offerFolderChange(const QString& title, const QString& text, const QString& advice,
                           Callback folderChanged);
    void changePathDialog(Callback folderChanged);
    void onLinkClicked(const QString& link);

    QWidget* const m_window;
    QPointer<QWidget> m_noticeAnchor;
    MessageBoxes m_boxes;
    DialogMsgForSnapshot* const m_notice;
};
