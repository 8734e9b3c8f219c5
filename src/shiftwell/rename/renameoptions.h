#pragma once
// The upper part of the copy and move window: how the files are renamed, where they go, and how that is done.

#include "shiftwell/copyrename.h"

#include <QWidget>

class QCheckBox;
class QGroupBox;
class QLabel;
class QLineEdit;
class QRadioButton;

class CQRenameOptions final : public QWidget {
    Q_OBJECT

public:
    explicit CQRenameOptions(QWidget* parent = nullptr);

    CopyRenameRules_t GetRules() const;
    // All but bExecute. bUsePerforce is what the user wants, see SettlePerforce.
    CopyRenameSettings_t GetSettings() const;
    // Every file is to be copied to another mod.
    bool IsCopyToMod() const;

    // What the fields hold when the files are known. `fileName` is the first chosen one's.
    void SetDefaults(const CUtlString& fileName, bool isMove);
    // What "Replace:" begins with, as long as the user has typed nothing there.
    void SuggestReplacement(const CUtlString& commonName);
    void SetOriginalMods(const QString& names);

signals:
    void Changed(); // a rule

private:
    QGroupBox* CreateNameGroup();
    QGroupBox* CreateSettingsGroup();
    QGroupBox* CreateFolderGroup();
    void UpdateEnabled();

    QCheckBox *m_pReplace, *m_pFolder, *m_pGenerate;
    QLineEdit *m_pReplaceFrom, *m_pReplaceTo, *m_pFolderName, *m_pBaseName;
    QLabel* m_pReplaceArrow;
    QCheckBox *m_pOverwrite, *m_pNoPerforce, *m_pCompile;
    QLineEdit* m_pChangelist;
    QRadioButton *m_pPromote, *m_pKeepMods, *m_pOverride, *m_pCopyToMod;
    QLineEdit *m_pOverrideFolder, *m_pModName;
};
