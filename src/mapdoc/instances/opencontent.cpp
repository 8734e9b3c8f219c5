/*
 * Keeps the content of open instances standing where these instances are, and brings it back to
 * its own place when they close. One list, shared by all maps, pairs an instance with the
 * CMovedContent that moves its target; PlaceContent adds to this list and tells the map's root of
 * its moves. While a step is undone or redone, CUndoOpenContent records bring the content to where
 * it stood when the changes around them were made, and the end of the step puts it back where it
 * was found.
 */
#include "mapdoc/instances/opencontent.h"

#include "mapdoc/afterundo.h"
#include "mapdoc/instances/movedcontent.h"

namespace {

using MovedContentPtr = std::shared_ptr<CMovedContent>;

// Few, of all maps.
struct Placed_t {
    // A bare pointer, which holds because OnDestruction takes the entry out.
    const CMapInstance* instance;
    MovedContentPtr moved;
};
std::vector<Placed_t>& GetPlaced() {
    static auto& placed = *new std::vector<Placed_t>; // instances may outlive it
    return placed;
}

std::vector<Placed_t> FindPlaced(const CMapRootElement& root) {
    std::vector<Placed_t> found;
    std::ranges::copy_if(GetPlaced(), std::back_inserter(found), [&](const Placed_t& placed) {
        const CMapNode* content = placed.moved->GetContent();
        return content && content->GetRootElement() == &root;
    });
    // What is open inside of other content follows when that is moved, and so comes after it.
    std::vector<Placed_t> sorted = found;
    // The sorting is done on a copy, since the count reads the found list meanwhile. With B open
    // inside the content of A, A counts 0 and B counts 1, so A comes first.
    std::ranges::stable_sort(sorted, {}, [&found](const Placed_t& placed) {
        return std::ranges::count_if(
            found, [&](const Placed_t& outer) { return placed.instance->HasAncestor(outer.moved->GetContent()); });
    });
    return sorted;
}

// Where everything stood that was open in a map, for the changes from here to the step's next record.
class CUndoOpenContent final : public IUndoElement {
public:
    explicit CUndoOpenContent(const CMapRootElement& root) : m_hRoot(root.GetHandle()) {
        for (const Placed_t& placed : FindPlaced(root)) m_Places.push_back(GetPlace(*placed.moved->GetContent()));
    }
    void BeginStep() override {
        std::vector<CUndoOpenContent*>& records = GetMovedMaps()[m_hRoot].records;
        records.push_back(this);
        // The first record reached moves the content for the whole step; later ones only join the
        // list, and their turn comes in Undo or Redo.
        if (records.size() > 1) return;
        MoveContent();
        GetMovedMaps()[m_hRoot].ownValues =
            std::make_unique<CMapOwnValues>(g_pDataModel->GetElement<CMapRootElement>(m_hRoot));
    }
    void Undo() override {
        const std::vector<CUndoOpenContent*>& records = GetMovedMaps()[m_hRoot].records;
        // Once this record is undone, the changes that come next were made under the older one,
        // which follows it in the list. The last record has none after it, and nothing moves.
        // BeginStep must have added this record before.
        const auto older = std::ranges::find(records, this) + 1;
        if (older != records.end()) (*older)->MoveContent();
    }
    void Redo() override { MoveContent(); }
    void EndStep() override {
        // The records of a step share this entry: the first to end takes it out and does the work,
        // and the others find nothing.
        auto map = GetMovedMaps().extract(m_hRoot);
        if (!map) return;
        map.mapped().ownValues.reset();
        for (const auto& [moved, place] : map.mapped().present) moved->MoveTo(place.origin, place.angles);
        if (const CDmElement* root = g_pDataModel->GetElement(m_hRoot)) CallAfterUndo(*root, &TellUndoneEdit);
    }
    const char* GetDesc() const override { return "CUndoOpenContent"; }

private:
    struct Place_t {
        DmElementHandle_t content;
        Vector origin;
        QAngle angles;
    };
    static Place_t GetPlace(const CMapNode& content) {
        return {content.GetHandle(), content.GetOrigin(), content.GetAngles()};
    }

    // While a step is undone or redone.
    struct MovedMap_t {
        std::vector<CUndoOpenContent*> records; // of the step, in the order in which they are reached
        std::vector<std::pair<MovedContentPtr, Place_t>> present;
        std::unique_ptr<CMapOwnValues> ownValues{};
    };
    static std::unordered_map<DmElementHandle_t, MovedMap_t>& GetMovedMaps() {
        static auto& maps = *new std::unordered_map<DmElementHandle_t, MovedMap_t>;
        return maps;
    }

    void MoveContent() {
        const auto* root = g_pDataModel->GetElement<CMapRootElement>(m_hRoot);
        if (!root) return;
        auto& present = GetMovedMaps()[m_hRoot].present;
        const auto keep = [&present](const CMapNode& content, MovedContentPtr moved) {
            const auto isIt = [&](const auto& kept) { return kept.second.content == content.GetHandle(); };
            // Content is kept once, with the place where the step found it. EndStep moves it back
            // there, so a later record must not replace that place.
            if (std::ranges::any_of(present, isIt)) return;
            if (!moved) moved = std::make_shared<CMovedContent>(content);
            present.emplace_back(std::move(moved), GetPlace(content));
        };
        for (const Placed_t& placed : FindPlaced(*root)) keep(*placed.moved->GetContent(), placed.moved);
        for (const Place_t& place : m_Places)
            if (const auto* content = g_pDataModel->GetElement<CMapNode>(place.content)) keep(*content, nullptr);
        for (const auto& [moved, before] : present) {
            const auto place = std::ranges::find(m_Places, before.content, &Place_t::content);
            // Content that this record doesn't name wasn't open when it was made, so it goes home.
            place == m_Places.end() ? moved->Return() : moved->MoveTo(place->origin, place->angles);
        }
    }

    const DmElementHandle_t m_hRoot;
    std::vector<Place_t> m_Places;
};

// The step's earlier changes were made where it stood before.
void RecordMove(const CMovedContent& moved) {
    const CMapNode* content = moved.GetContent();
    if (CMapRootElement* root = content ? content->GetRootElement() : nullptr) root->OnOpenContentMoved();
}

} // namespace

std::unique_ptr<IUndoElement> RecordOpenContent(const CMapRootElement& root) {
    return std::make_unique<CUndoOpenContent>(root);
}

void ReturnOpenContent(const CMapRootElement& root) {
    for (const Placed_t& placed : FindPlaced(root)) placed.moved->Return();
}

void PlaceOpenContent(const CMapRootElement& root) {
    // Outer content comes first: moving it takes the instances inside along, and their content is
    // then placed where they have come to stand.
    for (const Placed_t& placed : FindPlaced(root))
        placed.moved->MoveTo(placed.instance->GetOrigin(), placed.instance->GetAngles());
}

void ReturnLostContent() {
    // Gathered first, because the loop below erases from the list that is searched here.
    std::vector<Placed_t> lost;
    std::ranges::copy_if(
        GetPlaced(), std::back_inserter(lost), [](const Placed_t& placed) { return !placed.instance->GetMapDoc(); });
    for (const Placed_t& placed : lost) {
        std::erase_if(GetPlaced(), [&](const Placed_t& other) { return other.moved == placed.moved; });
        placed.moved->Return();
    }
}

void TellUndoneEdit(CDmElement& edited) {
    ReturnLostContent(); // the step may have made the instance, too
    auto& root = static_cast<CMapRootElement&>(edited);
    root.MarkDocumentModified();
    const auto* instance = root.GetHolder() ? ElementCast<CMapInstance>(root.GetHolder()->GetHolderNode()) : nullptr;
    if (instance && !instance->IsOpen()) g_pMapFileManager->PushReferenceChanges(*root.GetHolder());
}

// --- Of one instance ------------------------------------------------------------------------------------

void CMapInstance::OnDestruction() {
    std::erase_if(GetPlaced(), [this](const Placed_t& placed) { return placed.instance == this; });
    CMapEntityIONode::OnDestruction();
}

bool CMapInstance::IsContentPlaced() const {
    return std::ranges::any_of(GetPlaced(), [this](const Placed_t& placed) { return placed.instance == this; });
}

void CMapInstance::PlaceContent() {
    if (RefreshAfterUndo()) return; // the step counts on where it found everything
    const bool wasPlaced = IsContentPlaced();
    if (m_bOpen && !wasPlaced && GetTarget()) OnOpening();
    const CMapNode* target = m_bOpen ? GetTarget() : nullptr;
    std::vector<Placed_t>& all = GetPlaced();
    const auto isMine = [this](const Placed_t& placed) { return placed.instance == this; };
    std::vector<Placed_t> old; // what it has shown, or who has shown this
    // An entry goes if it is this instance's but for another target, or another instance's for
    // this target. What is both its own and current stays, and so does what is neither. Once
    // closed, the target is null and the own entry goes, too.
    std::erase_if(all, [&](const Placed_t& placed) {
        const bool isCurrent = target && placed.moved->GetContent() == target;
        if (isMine(placed) != isCurrent) old.push_back(placed);
        return isMine(placed) != isCurrent;
    });
    // This comes before a new CMovedContent is made below, whose constructor takes the present
    // place for home. Content still standing at another instance would get that place as its home.
    for (const Placed_t& placed : old) {
        placed.moved->Return();
        RecordMove(*placed.moved);
    }
    if (target) {
        auto mine = std::ranges::find_if(all, isMine);
        if (mine == all.end()) mine = all.insert(mine, {this, std::make_shared<CMovedContent>(*target)});
        // The pointer is copied since placing instances inside the content may change the list,
        // which would leave the iterator invalid.
        const MovedContentPtr moved = mine->moved; // other instances may be inside
        moved->MoveTo(GetOrigin(), GetAngles());
        RecordMove(*moved);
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
    if (open)
        for (CMapInstance* other : GetTarget()->GetReferencingInstances()) other->SetOpen(false);
    // PlaceContent reads this flag to choose between placing and returning, so it is set before
    // the call.
    m_bOpen = open;
    PlaceContent();
    TellContent();
    InvalidateBounds();
    InvalidateRenderables();
}
