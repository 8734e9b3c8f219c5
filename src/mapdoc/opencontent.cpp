/*
 * Moves the content of an open instance to where the instance stands, and home again when it
 * closes. One list for all maps holds what is placed, by which instance, and its home.
 * PlaceContent keeps that list up to date, while ReturnOpenContent and PlaceOpenContent move a
 * map's content home and out again without changing it. Steps of undo count on content being where
 * it was when they were recorded, so CUndoOpenContent puts it there for the length of a step.
 */
#include "mapdoc/opencontent.h"

#include "mapdoc/afterundo.h"

namespace {

struct Place_t {
    DmElementHandle_t content;
    Vector origin;
    QAngle angles;
};

// What stands elsewhere than in its own place: few, of all maps.
struct Placed_t {
    // A plain pointer, which holds because OnDestruction erases the entries of an instance that
    // goes.
    const CMapInstance* instance;
    Place_t home;
};
std::vector<Placed_t>& GetPlaced() {
    static auto& placed = *new std::vector<Placed_t>; // instances may outlive it
    return placed;
}

Place_t GetPlace(const CMapNode& content) { return {content.GetHandle(), content.GetOrigin(), content.GetAngles()}; }

void MoveTo(const Place_t& place) {
    auto* content = g_pDataModel->GetElement<CMapNode>(place.content);
    if (!content || (content->GetOrigin() == place.origin && content->GetAngles() == place.angles)) return;
    // Placing content isn't an edit by the user, so it must not become a step of undo.
    const CDisableUndo disableUndo;
    content->BeginTransform(1);
    content->SetOriginAndAngles(place.origin, place.angles);
    content->EndTransform();
}

template <class Call> void ForEachPlaced(const CMapRootElement& root, const Call& call) {
    // Goes through a copy, since a call may move content and so change the list meanwhile.
    for (const Placed_t& placed : std::vector(GetPlaced())) {
        const auto* content = g_pDataModel->GetElement<CMapNode>(placed.home.content);
        if (content && content->GetRootElement() == &root) call(placed);
    }
}

class CUndoOpenContent final : public IUndoElement {
public:
    explicit CUndoOpenContent(const CMapRootElement& root) : m_hRoot(root.GetHandle()), m_Places(FindPlaces(root)) {}
    // Brings back the places of when the step was recorded: content that wasn't placed then goes
    // home, the rest to where it stood. Undo and Redo have nothing left to do.
    void BeginStep() override {
        const auto* root = g_pDataModel->GetElement<CMapRootElement>(m_hRoot);
        if (!root) return;
        // Has to come before the first move, or EndStep would take the content back to the wrong
        // places.
        m_Present = FindPlaces(*root);
        const auto has = [](const std::vector<Place_t>& places, DmElementHandle_t content) {
            return std::ranges::count(places, content, &Place_t::content) > 0;
        };
        ForEachPlaced(*root, [&](const Placed_t& placed) {
            if (!has(m_Places, placed.home.content)) MoveTo(placed.home);
        });
        for (const Place_t& place : m_Places) {
            const auto* content = g_pDataModel->GetElement<CMapNode>(place.content);
            // Content that was placed then but isn't now is missing from m_Present. Its place is
            // added before it moves, so that EndStep can take it back as well.
            if (content && !has(m_Present, place.content)) m_Present.push_back(GetPlace(*content));
            MoveTo(place);
        }
    }
    void Undo() override {}
    void Redo() override {}
    void EndStep() override {
        for (const Place_t& place : std::exchange(m_Present, {})) MoveTo(place);
        if (const CDmElement* root = g_pDataModel->GetElement(m_hRoot))
            CallAfterUndo(*root, [](CDmElement& edited) { TellEdit(static_cast<CMapRootElement&>(edited)); });
    }
    const char* GetDesc() const override { return "CUndoOpenContent"; }

private:
    // What was put into a closed prefab concerns all who show its map, as when it is closed after an edit.
    static void TellEdit(CMapRootElement& root) {
        root.MarkDocumentModified();
        const auto* instance = dynamic_cast<const CMapInstance*>(root.GetHolder());
        if (instance && !instance->IsOpen()) g_pMapFileManager->PushReferenceChanges(*root.GetHolder());
    }
    static std::vector<Place_t> FindPlaces(const CMapRootElement& root) {
        std::vector<Place_t> places;
        ForEachPlaced(root, [&](const Placed_t& placed) {
            // ForEachPlaced has just found this content, so the element is there.
            places.push_back(GetPlace(*g_pDataModel->GetElement<CMapNode>(placed.home.content)));
        });
        return places;
    }

    const DmElementHandle_t m_hRoot;
    const std::vector<Place_t> m_Places;
    std::vector<Place_t> m_Present; // while the step is undone or redone
};

} // namespace

std::unique_ptr<IUndoElement> RecordOpenContent(const CMapRootElement& root) {
    return std::make_unique<CUndoOpenContent>(root);
}

void ReturnOpenContent(const CMapRootElement& root) {
    ForEachPlaced(root, [](const Placed_t& placed) { MoveTo(placed.home); });
}

void PlaceOpenContent(const CMapRootElement& root) {
    ForEachPlaced(root, [](const Placed_t& placed) {
        // Takes the instance's place of this moment, so content follows an instance that has moved
        // since it was opened.
        MoveTo({placed.home.content, placed.instance->GetOrigin(), placed.instance->GetAngles()});
    });
}

// --- Of one instance ------------------------------------------------------------------------------------

void CMapInstance::OnDestruction() {
    std::erase_if(GetPlaced(), [this](const Placed_t& placed) { return placed.instance == this; });
    CMapEntityIONode::OnDestruction();
}

void CMapInstance::PlaceContent() {
    if (g_pDataModel->IsUndoing()) return RefreshAfterUndo(); // the step counts on where it found everything
    const CMapNode* target = m_bOpen ? GetTarget() : nullptr;
    const auto isMine = [&](const Placed_t& placed) { return placed.instance == this; };
    const auto isCurrent = [&](const Placed_t& placed) { return target && placed.home.content == target->GetHandle(); };
    std::vector<Placed_t>& all = GetPlaced();
    // Asked before the loop, which may erase the entry that tells.
    const bool wasPlaced = std::ranges::any_of(all, isMine);
    for (size_t i = 0; i < all.size();) {
        const Placed_t placed = all[i];
        // Keeps entries that are this instance's for its present target, and those that have to do
        // with neither. Out go its entry for a target that it no longer shows, and another
        // instance's entry for the same target. If A has placed X and B now opens it, A's entry
        // goes and X returns home.
        if (isMine(placed) == isCurrent(placed)) {
            ++i;
            continue;
        }
        // Erased before the move, so that whatever the move sets off no longer finds the entry.
        // The index stays, as the next entry has slid into its place.
        all.erase(all.begin() + ptrdiff_t(i));
        MoveTo(placed.home);
    }
    if (target) {
        // The home is noted only at the first placing. The loop has sent the target home if
        // another instance had it, so this reads its own place and not that of the other. Later
        // calls, as after the instance has moved, only move the content.
        if (std::ranges::none_of(all, isMine)) all.push_back({this, GetPlace(*target)});
        MoveTo({target->GetHandle(), GetOrigin(), GetAngles()});
    } else if (wasPlaced && !m_bOpen) {
        OnClosed();
    }
}

void CMapInstance::RefreshAfterLoadOrUndo() {
    CMapEntityIONode::RefreshAfterLoadOrUndo();
    PlaceContent();
}

void CMapInstance::SetOpen(bool open) {
    if (m_bOpen == open || (open && (!GetTarget() || !CanOpen()))) return;
    // The others close while m_bOpen is still false here, so if this instance is among them, its
    // own SetOpen(false) returns at once.
    if (open)
        for (CMapInstance* other : GetTarget()->GetReferencingInstances()) other->SetOpen(false);
    // PlaceContent reads m_bOpen to decide between placing and returning the content, so it has to
    // be set first.
    m_bOpen = open;
    PlaceContent();
    InvalidateBounds();
    InvalidateRenderables();
}
