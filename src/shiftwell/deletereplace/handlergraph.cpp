/*
 * Builds the graphs of the delete and the replace window from the file handlers and their marks.
 * Builder gives a file one box however often it is reached, and adds links whose colour tells what
 * becomes of the reference. The delete graph walks down from the chosen files through their
 * children and then adds outside referrers; the replace graph shows just the chosen files and
 * their parents. Boxes and handlers are parallel lists, and links name boxes by their index there.
 * Looks are fixed when a box is added, so a change of marks needs a new graph.
 */
#include "shiftwell/deletereplace/handlergraph.h"

#include <algorithm>

namespace {

// --- How it looks ---

constexpr const char kActions[] = "Right click for additional actions.";
constexpr const char kUndoDelete[] = "Right click for Undo Delete and additional actions.";
constexpr const char kUndoRemapping[] = "Right click for undo remapping and additional actions.";
// A QRgb is laid out as 0xAARRGGBB, so the leading ff makes these opaque.
constexpr QRgb kWhite = 0xffffffff, kGrey = 0xffc0c0c0, kBlack = 0xff000000;
constexpr QRgb kDarkRed = 0xff500000, kDarkGreen = 0xff005000, kDarkBlue = 0xff000050;

constexpr GraphLook_t kPlain{"tools/images/common/document.png", kGrey, kBlack, kActions};
constexpr GraphLook_t kProtected{"tools/images/common/icon_warning.png", kGrey, kBlack, kActions};
constexpr GraphLook_t kBroken{"tools/images/common/icon_error.png", kWhite, kDarkRed, kActions};
constexpr GraphLook_t kRemapped{"tools/images/common/edit.png", kWhite, kDarkBlue, kUndoRemapping};
constexpr GraphLook_t kDeleted{"tools/images/common/delete.png", kWhite, kDarkGreen, kUndoDelete};
// Looks like kBroken but has the tooltip of a deleted file, because the deletion can still be
// undone.
constexpr GraphLook_t kCannotDelete{"tools/images/common/icon_error.png", kWhite, kDarkRed, kUndoDelete};

// The first case that fits wins: deleted, then broken, then remapped, then protected. A file with
// one remapped and one dangling reference is therefore shown as broken.
const GraphLook_t& ChooseLook(CCopyRename_Base& handler, const AssetMarks_t& marks) {
    const bool isReadOnly = IsInReadOnlyMod(handler), isProtected = isReadOnly || IsInCoreMod(handler);
    if (handler.GetFileAction() == FileOp::Delete) return isProtected ? kCannotDelete : kDeleted;
    // The mark alone is enough, even if no child is deleted.
    bool isRemapped = handler.GetFileAction() == FileOp::RemapReferences;
    for (const CCopyRename_Base* child : handler.GetDirectChildren()) {
        if (child->GetFileAction() != FileOp::Delete) continue;
        const ReferenceEnd end = marks.FindReferenceEnd(handler, *child);
        if (end == ReferenceEnd::Nowhere) return kBroken;
        isRemapped |= end == ReferenceEnd::RemapTarget;
    }
    // References in a read-only mod can't be rewritten, so a remapping there is shown as broken. A
    // file of the core mod still counts as remapped.
    if (isRemapped) return isReadOnly ? kBroken : kRemapped;
    return isProtected ? kProtected : kPlain;
}

constexpr QRgb kLinkStays = 0xffc8c8c8, kLinkGoes = 0xff64ff64, kLinkBreaks = 0xffff0000, kLinkIsRemapped = 0xff0000ff;

// A link between two deleted files goes with them and breaks nothing. A reference that will find a
// namesake in another mod keeps the colour of one that stays.
QRgb DeleteLinkColor(CCopyRename_Base& from, const CCopyRename_Base& to, const AssetMarks_t& marks) {
    if (to.GetFileAction() != FileOp::Delete) return kLinkStays;
    if (from.GetFileAction() == FileOp::Delete) return kLinkGoes;
    const ReferenceEnd end = marks.FindReferenceEnd(from, to);
    return end == ReferenceEnd::Nowhere ? kLinkBreaks : end == ReferenceEnd::RemapTarget ? kLinkIsRemapped : kLinkStays;
}

// The link changes colour only if a target has been chosen for the asset and the referrer is
// marked for remapping.
QRgb ReplaceLinkColor(CCopyRename_Base& from, const CCopyRename_Base& to, const AssetMarks_t& marks) {
    if (marks.GetRemapTarget(to).empty() || from.GetFileAction() != FileOp::RemapReferences) return kLinkStays;
    return IsInReadOnlyMod(from) ? kLinkBreaks : kLinkIsRemapped;
}

// --- What it holds ---

class Builder {
public:
    explicit Builder(const AssetMarks_t& marks) : m_Marks(marks) {}

    // Every box needs an entry in handlers at the same index, so the two lists must grow together.
    HandlerGraph_t m_Graph;

    // Returns the index of the file's box. A new file gets the current number of boxes as its
    // index, which is where push_back then puts it.
    int FindOrAdd(CCopyRename_Base* handler) {
        auto [found, isNew] = m_Boxes.try_emplace(handler, int(m_Graph.boxes.size()));
        if (isNew) {
            m_Graph.boxes.push_back({handler->m_sFileName, ChooseLook(*handler, m_Marks)});
            m_Graph.handlers.push_back(handler);
        }
        return found->second;
    }
    bool Has(CCopyRename_Base* handler) const { return m_Boxes.contains(handler); }
    void Link(int from, int to, QRgb color) { m_Graph.links.push_back({{from, to}, color}); }

    // The files that refer to this one and have no box yet, or have it because they refer to another.
    void AddReferrers(int box, const std::vector<CCopyRename_Base*>& referrers, int maxCount,
                      QRgb (*chooseColor)(CCopyRename_Base&, const CCopyRename_Base&, const AssetMarks_t&)) {
        // This refers to the file and not to the list element, so it stays valid when new boxes
        // make the list reallocate.
        const CCopyRename_Base& handler = *m_Graph.handlers[box];
        // With 18 referrers and a maximum of 15, 15 are linked and one more box says that there
        // are 3 additional references.
        const int count = int(referrers.size()), shown = std::min(count, maxCount);
        for (int i = 0; i < shown; ++i)
            Link(FindOrAdd(referrers[i]), box, chooseColor(*referrers[i], handler, m_Marks));
        if (count == shown) return;

        const bool isDeleted = handler.GetFileAction() == FileOp::Delete;
        const bool isBroken = isDeleted && m_Marks.BreaksReferences(handler);
        GraphLook_t look = isBroken ? kBroken : kPlain;
        // No menu opens on a box without a file, so the hint to right click would mislead.
        look.toolTip = "";
        const CUtlString label = count - shown == 1
                                     ? "PLUS ONE ADDITIONAL REFERENCE"
                                     : CUtlString::CreateFormatted("PLUS %d ADDITIONAL REFERENCES", count - shown);
        m_Graph.boxes.push_back({label, look});
        // The null keeps both lists at the same length. Whoever goes through the handlers has to
        // expect it.
        m_Graph.handlers.push_back(nullptr);
        const bool isRemapped = isDeleted && !m_Marks.GetRemapTarget(handler).empty();
        Link(int(m_Graph.boxes.size()) - 1, box, isBroken ? kLinkBreaks : isRemapped ? kLinkIsRemapped : kLinkStays);
    }

private:
    const AssetMarks_t& m_Marks;
    std::unordered_map<const CCopyRename_Base*, int> m_Boxes;
};

// A spared model is shown without its children, since it isn't deleted and they don't go along
// with it.
CUtlVector<CCopyRename_Base*> GetShownChildren(const CCopyRename_Base& handler, const AssetMarks_t& marks) {
    if (marks.IsSparedModel(handler)) return {};
    CUtlVector<CCopyRename_Base*> children = handler.GetDirectChildren();
    // Files marked by MarkOrphans come first; within both groups the order stays as it was.
    std::ranges::stable_partition(children,
                                  [&](const CCopyRename_Base* child) { return marks.autoMarked.contains(child); });
    return children;
}

} // namespace

HandlerGraph_t MakeDeleteGraph(const CUtlVector<CCopyRename_Base*>& chosen, const AssetMarks_t& marks) {
    Builder builder(marks);
    HandlerGraph_t& graph = builder.m_Graph;
    graph.spacing = {.rowHeight = 48, .leftRowHeight = 36, .middleTop = 48, .top = 96};
    for (CCopyRename_Base* handler : chosen) graph.chosen.push_back(builder.FindOrAdd(handler));
    // Goes by index because FindOrAdd appends to the list during the walk. In a circle it finds
    // the existing box, so only a link is added and the walk ends.
    for (int box = 0; box < int(graph.handlers.size()); ++box) // grows meanwhile
        for (CCopyRename_Base* child : GetShownChildren(*graph.handlers[box], marks))
            builder.Link(box, builder.FindOrAdd(child), DeleteLinkColor(*graph.handlers[box], *child, marks));

    // Remembers the files of the tree before referrers get boxes. The count taken from it keeps
    // the next loop from going on to the referrers of referrers, and from reaching a null handler.
    const HandlerVisitSet tree(graph.handlers.begin(), graph.handlers.end());
    for (int box = 0, count = int(tree.size()); box < count; ++box) {
        std::vector<CCopyRename_Base*> referrers;
        // Parents within the tree are left out, as the walk above has dealt with their links.
        for (CCopyRename_Base* parent : graph.handlers[box]->m_Parents)
            if (!tree.contains(parent)) referrers.push_back(parent);
        builder.AddReferrers(box, referrers, 15, DeleteLinkColor);
    }
    // The graph is a reference to the builder's member, so without the move it would be copied.
    return std::move(graph);
}

HandlerGraph_t MakeReplaceGraph(const CUtlVector<CCopyRename_Base*>& chosen, const AssetMarks_t& marks) {
    Builder builder(marks);
    HandlerGraph_t& graph = builder.m_Graph;
    graph.spacing = {.leftRowHeight = 36};
    for (CCopyRename_Base* handler : chosen) graph.chosen.push_back(builder.FindOrAdd(handler));
    // AddReferrers adds boxes but never touches the list of chosen ones, so it can be iterated
    // meanwhile.
    for (int box : graph.chosen) {
        const HandlerList& parents = graph.handlers[box]->m_Parents;
        builder.AddReferrers(box, {parents.begin(), parents.end()}, 999, ReplaceLinkColor);
    }
    return std::move(graph);
}

// Nulls are skipped, so the handlers of a graph can be passed as they are. A file is asked once
// even if several of its children have the mark.
void CollectFixupProblems(FileOp mark, const std::vector<CCopyRename_Base*>& handlers, CUtlString* text) {
    for (CCopyRename_Base* handler : handlers)
        if (handler && std::ranges::any_of(handler->GetDirectChildren(),
                                           [&](const auto* child) { return child->GetFileAction() == mark; }))
            handler->AppendBrokenReferences(*text);
}
