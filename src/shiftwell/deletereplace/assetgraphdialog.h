#pragma once
// What the delete and the replace window have in common: a reference graph in which the user marks files, and a run
// that is previewed or carried out.

#include "copyrename/hostconnection.h"
#include "copyrename/loadcontext.h"
#include "shiftwell/deletereplace/deletemarks.h"
#include "shiftwell/deletereplace/handlergraph.h"
#include "shiftwell/deletereplace/markview.h"
#include "shiftwell/deletereplace/remapdialog.h"

#include <QPointer>
#include <QWidget>

class QCheckBox;
class QLineEdit;
class QPushButton;

struct AssetGraphTexts_t {
    const char* icon;
    const char* loading; // in place of the graph
    const char* done;
};

class CQAssetGraphDialog : public QWidget, public UsesHost, public IRemapCallbacks {
    Q_OBJECT

public:
    ~CQAssetGraphDialog() override;

    // Shows the remap dialog when it is open: it must be answered before anything else happens.
    bool RaiseRemapDialog();
    void OpenRemapDialog(CCopyRename_Base* handler);
    CQRemapDialog* GetRemapDialog() const { return m_pRemapDialog; }

    void OnRemapChosen(CCopyRename_Base* handler, const char* newName) override;

    const HandlerGraph_t& GetGraph() const { return m_Graph; }
    const AssetMarks_t& GetMarks() const { return m_Marks; }
    std::string GetRootName() const; // without folders, for titles
    void PostRebuildGraph();         // once the event at hand is done, however often it is called

public slots:
    void Go(bool bPreviewOnly);

protected:
    // The view becomes the window's own.
    CQAssetGraphDialog(const AssetGraphTexts_t& texts, CQMarkGraphView* view);

    // Loads the assets with all that they refer to, and what refers to marked ones, and calls OnLoaded. The window
    // closes when the user stops it.
    void Load(const CUtlVector<IAsset*>& assets, FileOp mark);
    void ContinueLoad(); // after files were marked later
    virtual void OnLoaded() = 0;

    virtual void RebuildGraph() = 0;
    // Also tells the user of references that can't be followed, in files that refer to one with this mark.
    void ShowGraph(HandlerGraph_t graph, FileOp mark);

    // Carries out what is marked. The request holds the user's settings, and no files yet. False after errors.
    virtual bool Run(CopyRenameRequest_t& request) = 0;

    std::unique_ptr<CCopyRename_LoadContext> m_pLoadContext; // null before anything is chosen, and after the run
    AssetMarks_t m_Marks;                                    // of the context's files
    CQMarkGraphView* const m_pView;

private:
    void PostContinueLoad();
    void Activate();
    void SetButtonsEnabled(bool isEnabled);

    const AssetGraphTexts_t m_Texts;
    QLineEdit* m_pChangelist;
    QCheckBox* m_pDisablePerforce;
    QPushButton *m_pPreviewButton, *m_pGoButton;
    QPointer<CQRemapDialog> m_pRemapDialog;
    HandlerGraph_t m_Graph;
    bool m_bRebuildPending = false;
    int m_nTurnsBeforeLoad = 5; // the window paints itself first
};
