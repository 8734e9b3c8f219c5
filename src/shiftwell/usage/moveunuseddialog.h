#pragma once
// Helps to find out which assets belong to some maps, which could move into the maps' own folders, and which are of no
// use. It moves nothing itself.

#include "copyrename/hostconnection.h"
#include "shiftwell/usage/assetusage.h"
#include "shiftwell/usage/combinedassettree.h"
#include "shiftwell/usage/fullassettree.h"

#include <QTimer>
#include <QWidget>

class CQCombinedAssetTree;
class QCheckBox;
class QLineEdit;

class CQMoveUnusedDialog final : public QWidget, public UsesHost {
    Q_OBJECT

public:
    explicit CQMoveUnusedDialog(const CUtlVector<IAsset*>& maps);

    const AssetUsage_t& GetUsage() const { return m_Usage; }
    // Of the content as it is now; empty when the user doesn't wait until that is known, or a map has moved.
    CBufferString WriteReport(); // of what is shown
    CBufferString WriteExcludeList();

private:
    void CreateWidgets();
    void Load();
    void ReadPatterns();
    bool IdentifyRequiredAssets(); // false when the user has stopped it, a map has moved, or the host is gone
    bool CheckMaps();              // what a map needed that is gone would seem to be unused
    void ShowFullTree(bool isShown);

    const GameSettings_t m_Settings = GetGameSettings();
    CUtlVector<IAsset*> m_Maps;
    CUtlVector<const IAsset*> m_FoundMaps; // those that had a source when they were last analysed
    CUtlVector<CUtlString> m_OpenedAssets;
    AssetPatterns_t m_Patterns;
    AssetUsage_t m_Usage;

    CQCombinedAssetTreeModel m_CombinedModel;
    CQFullAssetTreeModel m_FullModel;
    CQCombinedAssetTree *m_pCombinedTree, *m_pFullTree;
    QLineEdit *m_pIncluded, *m_pExcluded, *m_pIgnored;
    QCheckBox* m_pFullTreeCheck;
    QTimer m_EditTimer; // runs until the user has stopped typing for a while
};
