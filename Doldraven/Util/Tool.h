// Helpers that the whole application shares: language and fonts, styling, files, folders and links.
//
//   Tool::getInstance()->initLanguage();        once at start
//   Tool::ensureVireocastPath(folder);          stateless helpers are static; getInstance()-> works as well
//
// The instance lives until the process ends. Functions that touch widgets or fonts belong to the GUI thread.
#pragma once
#include "ui/PopupFixers.h"
#include <QFileInfo>
#include <QObjectList>
#include <functional>
#include <optional>

class Tool {
public:
    // The first call must come from the GUI thread, after the QApplication was created.
    static Tool* getInstance();

    // Event filters to install on popups and, for the tool tips, on the application.
    CbbPosFixerEventFilter* const comboBoxFixer;
    MenuPosFixerEventFilter* const menuFixer;
    ToolTipPosFixerEventFilter* const toolTipFixer;

    // Language and fonts

    // Installs the texts and fonts of the stored language, which on the first start is the system's.
    static void initLanguage();
    // The language to show as the current one. Stores nothing.
    static QString getLastLanguage();
    static void updateFontList(const QString& language);
    // The font family of new text sources.
    static QString getDefaultFont();

    // Styling

    static QString getStyleSheet(const QString& skin = QStringLiteral("Skin00"));
    static QString getFontSizeStyleSheet();
    // Set a property and restyle the widget, unless the value is unchanged.
    static void updatePropertyStylesheet(QWidget* widget, const char* name, const QString& value);
    static void updateWidgetProperty(QWidget* widget, const char* name, const QVariant& value);
    // Shows `text` in the label, elided if it does not fit into `width`.
    static void updateShortcutAdjustText(QLabel* label, const QString& text, int width, bool setToolTip);
    // Append the combo boxes, or the widgets with a tool tip, below `root` that are not in the list yet.
    static void getAllChildObjects(const QObject* root, QObjectList& list);
    static void getAllChildWidgets(const QObject* root, QObjectList& list);

    // Files and folders

    // The visible files of a folder, followed by those of its sub-folders.
    static QFileInfoList allInfoInDir(const QString& folder);
    // Deletes those files and keeps the folders. Refuses the home, videos and save folders and their parents.
    static void removeAllFileInList(const QString& folder);
    static bool checkAndCreateFace2DFolder();
    // The registry cache of the media plug-ins: $GST_REGISTRY, or "registry.bin" in the user's cache folder.
    static QString registryBinPath();
    static void deleteRegistryBinFile();
    // The folder for recordings and snapshots inside the one that the user chose; by default the videos
    // folder.
    static QString vireocastPath(const QString& chosen);
    // Turns a chosen folder into that path and creates it. Returns true if it exists and is writable.
    static bool ensureVireocastPath(QString& path);
    // Shows the output folder in the file manager.
    static void openFolder();
    // The space available to this user in MiB, or -1 if the folder does not exist.
    static double getFreeSpaceMb(const QString& folder);
    // The mount point of the volume that holds `path`; empty if that is not known, as for "/" in a chroot.
    static QString getRootPath(const QString& path);

    enum DecryptResult {
        Decrypted = 0,
        CannotRead = -1,
        CannotCreate = -2,
        CannotWrite = -3,
        BadKeyOrData = -4
    };
    // Decrypts AES-128-ECB with PKCS#7 padding; the key is the first 16 bytes of `keyText`, padded with
    // zeros. The output file is only created or replaced on success.
    [[nodiscard]] static int decryptFile(const QString& inputPath, const QString& outputPath,
                                         const char* keyText);
    // The same in memory. Returns nothing for a wrong key or damaged data.
    static std::optional<QByteArray> decrypt(const QByteArray& encrypted, const char* keyText);

    // The version of this program without the leading "v".
    static QString programVersion();
    // Of the program folder, where an update may already have replaced the version that runs.
    static QString installedVersion();

    // Links

    // Turns the n-th "{label}" into a link to the n-th address. Further placeholders stay as they are.
    static QString convertBracesToLinks(const QString& text, const QStringList& urls);
    // The same, but further placeholders link to "callback://label".
    static QString convertBracesToCallbackLinks(const QString& text, const QStringList& links);

    // AV1

    // Returns false if the recording or stream would use AV1 and no connected device permits it. A stream
    // with an empty `format` stands for all enabled targets.
    bool checkAv1EncoderSupported(bool record, const QString& format = {}) const;
    // The device manager supplies the test for a connected device that permits AV1.
    void setAv1DeviceCheck(std::function<bool()> check) { m_hasAv1Device = std::move(check); }

private:
    Tool();

    std::function<bool()> m_hasAv1Device;
};
