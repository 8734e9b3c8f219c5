/*
 * Fills the context menu of a file in the delete graph with notes on what will happen to it and
 * with actions that change its marks. FillMenu first finds out where the references to deleted
 * children lead, then handles three cases in turn: a file outside the tree, one of the tree that
 * stays, and one that is deleted. It changes nothing itself; the actions call the dialog once the
 * user picks them.
 */
#include "shiftwell/deletereplace/deleteview.h"

#include "shiftwell/deletereplace/deletedialog.h"
#include "shiftwell/deletereplace/deletemarks.h"

#include <algorithm>
#include <QMenu>

CQDeleteGraphView::CQDeleteGraphView(CQAssetDeleteDialog* dialog)
    : CQMarkGraphView({20, 18, 16, 14, 12, 10}, 150), m_pDeleteDialog(dialog) {
    // The base class has a dialog pointer of its own and uses it without a test for null, so it
    // must be set before any mouse event arrives.
    SetDialog(dialog);
}

// --- The menu ---

struct ProtectionNote {
    const char *readOnly, *core, *icon;
};
// Which of the three is used depends on what happens to the file: the hint if it is merely a
// referrer and stays as it is, the warning if it belongs to the tree and isn't deleted, and the
// error if it is to be deleted or edited.
static constexpr ProtectionNote kHint{"Warning: Asset is READONLY.", "Warning: Asset is CORE.", "icon_warning_sm"};
static constexpr ProtectionNote kWarning{"WARNING:Asset is READONLY.", "WARNING: Asset is CORE.", "icon_warning_sm"};
static constexpr ProtectionNote kError{"ERROR:Asset is READONLY.", "ERROR: Asset is CORE.", "icon_error_sm"};

// A file that is both read-only and core gets just the read-only note.
static void AddProtectionNote(QMenu* menu, const CCopyRename_Base& handler, const ProtectionNote& note) {
    if (IsInReadOnlyMod(handler))
        AddNote(menu, note.readOnly, note.icon);
    else if (IsInCoreMod(handler))
        AddNote(menu, note.core, note.icon);
}

void CQDeleteGraphView::FillMenu(QMenu* menu, CCopyRename_Base* handler) {
    const auto addDelete = [&] {
        menu->addSeparator();
        // The action runs after FillMenu has returned, so it captures the handler pointer by value
        // and not the locals by reference.
        AddAction(
            menu, tr("Mark Asset For Deletion"), "delete_sm", [=, this] { m_pDeleteDialog->MarkForDelete({handler}); });
    };
    const auto addDeleteParents = [&] {
        menu->addSeparator();
        AddAction(menu, tr("Mark This Asset's Parents For Deletion"), "delete_sm", [=, this] {
            // The parents are read when the action is chosen, not when the menu is built.
            const HandlerList& parents = handler->m_Parents;
            if (!parents.IsEmpty()) m_pDeleteDialog->MarkForDelete({parents.begin(), parents.end()});
        });
    };

    const AssetMarks_t& marks = m_pDialog->GetMarks();
    // More than one of these can be set, as a file may refer to several deleted ones whose
    // references end differently.
    bool namesDeleted = false, namesRemapped = false, findsOthers = false;
    for (const CCopyRename_Base* child : handler->GetDirectChildren())
        if (child->GetFileAction() == FileOp::Delete) switch (marks.FindReferenceEnd(*handler, *child)) {
            case ReferenceEnd::Nowhere: namesDeleted = true; break;
            case ReferenceEnd::RemapTarget: namesRemapped = true; break;
            case ReferenceEnd::Namesake: findsOthers = true; break;
            }
    const QString name = K_UnqualifiedFileName(handler->m_sFileName).c_str();

    if (!handler->m_bFindParents) { // a file that only came along because it refers to one of the tree
        if (namesDeleted) AddNote(menu, tr("WARNING: References assets marked for DELETION!."));
        if (findsOthers) AddNote(menu, tr("Note: References will lead to assets of the same name in another mod."));
        if (namesRemapped) {
            AddNote(menu, tr("Note: References deleted asset(s) that will be remapped."));
            AddProtectionNote(menu, *handler, kError);
        } else if (!namesDeleted && !findsOthers) {
            AddNote(menu, tr("References assets in the tree that aren't being deleted."));
            AddProtectionNote(menu, *handler, kHint);
        }
        return addDelete();
    }

    // For a file that stays, this is how many references would break if it were deleted; for a
    // deleted one, how many will.
    const int brokenCount = GetDanglingReferrers(*handler).Count();
    if (handler->GetFileAction() != FileOp::Delete) {
        AddNote(menu, tr("%1 will NOT be deleted").arg(name));
        AddProtectionNote(menu, *handler, kWarning);
        if (namesDeleted) AddNote(menu, tr("WARNING: References assets marked for DELETION!."));
        if (brokenCount)
            AddNote(menu,
                    tr("Note: There are %1 references to this asset that would break if deleted.").arg(brokenCount));
        addDelete();
        return addDeleteParents();
    }

    AddNote(menu, tr("%1 will be DELETED").arg(name), "delete_sm");
    AddProtectionNote(menu, *handler, kError);
    // The two counts can differ. With 3 staying referrers and a file of the same name in another
    // mod, nothing breaks and there is no warning, but remapping is still offered.
    if (const int stayingCount = GetStayingReferrers(*handler).Count()) {
        const CUtlString target = marks.GetRemapTarget(*handler);
        const bool isRemapped = !target.empty();
        if (isRemapped)
            AddNote(menu,
                    tr("Note: %1 assets will have references remapped to %2.")
                        .arg(stayingCount)
                        .arg(K_UnqualifiedFileName(target).c_str()));
        else if (brokenCount)
            AddNote(menu, tr("WARNING: %1 Assets have references to this asset that will be broken.").arg(brokenCount));
        menu->addSeparator();
        AddAction(menu,
                  isRemapped ? tr("Update remapping...") : tr("Remap references to this asset..."),
                  "browse_sm",
                  [=, this] { m_pDialog->OpenRemapDialog(handler); });
    }
    menu->addSeparator();
    AddAction(menu, tr("Undo delete"), "undo_sm", [=, this] { m_pDeleteDialog->Keep(handler); });
    addDeleteParents();
}
