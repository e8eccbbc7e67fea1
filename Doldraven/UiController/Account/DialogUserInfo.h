// The account page: who is signed in, a link to the account's page on the web, and the button that signs out.
// There is one for each window. It reads the account whenever it is shown.
//
//   DialogUserInfo::singleton(window())->open();
#pragma once
#include "ui/FramelessDialog.h"

class DialogUserInfo : public FramelessDialog {
    Q_OBJECT
public:
    static DialogUserInfo* singleton(QWidget* window);

    void refreshInfo();
    // Signs the user out. Linked streaming accounts stay linked.
    static void logout();

protected:
    void showEvent(QShowEvent* event) override;

private:
    explicit DialogUserInfo(QWidget* window);
    QWidget* createNavigation();
    QWidget* createProfile();
};
