#pragma once
// The window in which assets are copied, or moved and renamed, together with what they refer to. Every reference to a
// moved file is rewritten.
//
// What happens to the files is worked out without widgets: moveset.h, renamelist.h, renamecheck.h and renamelook.h. The
// window loads the files, shows the results and starts the run.

#include "copyrename/hostconnection.h"
#include "shiftwell/rename/renamecheck.h"

#include <QWidget>

class CQFilterBox;
class CQRenameListView;
class CQRenameOptions;
class IAsset;
class QCheckBox;
class QLabel;
class QLayout;
class QPushButton;

class CQRenameDialog final : public QWidget, public UsesHost {
    Q_OBJECT

public:
    // Deletes itself when it is closed. There must be an asset.
    CQRenameDialog(const CUtlVector<IAsset*>& assets, bool isMove);
    ~CQRenameDialog() override;

protected:
    bool event(QEvent* event) override;

private:
    // Long work goes on from one posted event to the next, so that the window can repaint in between.
    enum Step { RebuildList = 1001, RunRequest = 1003, LoadFiles = 1006, ShowCoreNote = 1008, ComeToFront = 1009 };
    void PostStep(Step step);
    void DoStep(Step step);
    bool MustWait(Step step); // counts the turns down, and posts the step again

    QLayout* CreateFilesLine();
    QLayout* CreateBottomBar();
    void ConnectWidgets();
    bool ShowNote(const QString& title, const CUtlString& html, const QString& details = {});

    void ContinueLoadingFiles();
    void OnFilesLoaded();

    void RequestRebuild();
    int RebuildFileList(); // answers how many files outside the operation are in it
    void UpdateList();     // after a change of what it is checked against
    void UpdateGoState();

    void OnOptionsChanged();
    void SetAllFilesToOp(FileOp operation);
    void SetFileOp(int line, FileOp operation);
    void ToggleFilesBelow(int line);
    void CopyAllToMod();
    void NoteCoreFiles(const CUtlVector<CUtlString>& names);
    void ShowCoreFiles();

    // Both end with a message on who refers to the moved files.
    void CheckForMoves();
    void ReportMovedAssetReferences();
    bool ReadSavedFiles(); // and for a move, who refers to its files; false when the user has stopped it

    bool UpdateFiles(); // false when the run can't take place as the window shows it
    void Go(bool isPreview);
    void ProcessFiles();

    const bool m_bMove;
    const double m_flStartTime;
    CUtlVector<IAsset*> m_Assets; // until their files are loaded
    CCopyRename_LoadContext m_LoadContext;
    RenameList m_List;
    HandlerVisitSet m_RenamedFiles; // when the list was made, which holds the files that refer to them

    CopyRenameSettings_t m_Settings; // of the run that goes on
    int m_nTurnsToWait = 3;          // before the next step of loading or running
    bool m_bIsLoaded = false;
    bool m_bRebuildPending = false;
    bool m_bFilterIsNew = false;
    bool m_bMovesChecked = false; // files outside the operation that refer to moved ones are listed
    bool m_bCopyToMod = false;    // every file is copied
    QStringList m_CoreFiles;      // for the next note

    CQRenameOptions* m_pOptions;
    CQFilterBox* m_pFilter;
    QCheckBox *m_pColorize, *m_pCollapse;
    CQRenameListView* m_pListView;
    QLabel* m_pStatus;
    QPushButton *m_pPreview, *m_pReRun, *m_pGo;
};
