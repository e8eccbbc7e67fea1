// The controls of the stream-target editor and their layout. Private to DialogEditCdnSetting.
#pragma once
#include "Doldraven/UiController/Streaming/DialogEditCdnSetting.h"

class AccountLinkRow;
class LimitedTextEdit;
class QComboBox;
class QLineEdit;

struct DialogEditCdnSetting::Form {
    explicit Form(QWidget* parent);

    QComboBox* platform;
    QLabel* serviceName;

    // A custom server
    QWidget* serverRows;
    QLineEdit* channel;
    QLineEdit* url;
    QLabel* urlWarning;
    QLineEdit* key;

    // A platform account
    QWidget* accountRows;
    AccountLinkRow* link;
    QWidget* titleRow;
    LimitedTextEdit* title;
    QWidget* descriptionRow;
    LimitedTextEdit* description;
    QWidget* postingRow; // holds the next two side by side
    QWidget* publishRow;
    QComboBox* publish;
    QWidget* privacyRow;
    QComboBox* privacy;

    QWidget* videoRows;
    QComboBox* resolution;
    QComboBox* fps;
    QLineEdit* bitrate;
    QWidget* formatRow;
    QComboBox* format;
    QLabel* av1Warning;
    QLabel* bitrateWarning;
    QLabel* bitrateHint;

private:
    QWidget* createServiceRow();
    QWidget* createServerRows();
    QWidget* createAccountRows();
    QWidget* createVideoRows();
};
