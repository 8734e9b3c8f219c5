// Which elements are in a document, which ones only undo keeps, and which nobody needs any more.
//
// Documents consist of what their roots reach. Undo needs what it holds, and all that this will refer to when it comes
// back. That includes elements whose handles are invalid, which only undo can hold.
//
// A search looks at the elements around what has changed since the last one. It goes through all elements when that
// isn't enough, and whenever one must be destroyed.

#include "datamodel/datamodel.h"
#include "datamodel/filerecord.h"
#include "datamodel/graph.h"
#include "morv0/fatal.h"
#include "morv0/logging.h"

#include <algorithm>
#include <chrono>
#include <functional>

constexpr size_t kMaxNoted = 5000; // and found near those: then a search through everything is as fast
constexpr int kMaxSteps = 50'000;  // from the elements towards their roots

struct CDataModel::OrphanSearch {
    struct Move {
        DmElementHandle_t element;
        bool intoDocument; // else only undo needs it from now on
        bool operator==(const Move&) const = default;
    };
    std::vector<Move> moves; // in the order of the handles' places
    std::vector<DmElementHandle_t> orphans;
    bool operator==(const OrphanSearch&) const = default;
};

// --- What has changed -----------------------------------------------------------------------------------

void CDataModel::NoteForOrphanSearch(DmElementRefRecord_t& record) {
    if (m_bAllNoted || record.m_bNoted) return;
    if (m_Noted.size() == kMaxNoted) {
        m_bAllNoted = true;
        return;
    }
    record.m_bNoted = true;
    m_Noted.push_back(record.GetHandle());
}

void CDataModel::NoteWithReferences(CDmElement& element) {
    NoteForOrphanSearch(element.m_Record);
    for (const CDmAttribute* attribute = element.FirstAttribute(); attribute; attribute = attribute->NextAttribute())
        for (const DmElementHandle_t handle : attribute->GetReferences())
            if (DmElementRefRecord_t* record = FindRecord(handle)) NoteForOrphanSearch(*record);
}

void CDataModel::ForgetNoted() {
    for (const DmElementHandle_t handle : m_Noted)
        if (DmElementRefRecord_t* record = FindRecord(handle)) record->m_bNoted = false;
    m_Noted.clear();
    m_bAllNoted = false;
}

// --- Roots ----------------------------------------------------------------------------------------------

// Elements in no file are never destroyed for want of references.
bool CDataModel::MayBeOrphaned(DmElementHandle_t handle) const {
    const CDmElement* element = GetElement(handle);
    if (!element) return true;
    const DmFileRecord_t* file = m_Files.Get(element->GetFileId());
    return file && file->orphanCheck;
}

// What somebody holds, and what nothing ever referred to.
bool CDataModel::IsRootOfDocument(const CDmElement& element) const {
    const bool isHeld = element.m_Record.Count(DmHandleRefKind_t::Strong) > 0;
    if (!isHeld && element.m_Record.m_bReferenced) return false;
    if (MayBeOrphaned(element.GetHandle())) return true;
    for (int slot = 0; isHeld && slot < m_Files.SlotCount(); ++slot)
        if (const DmFileRecord_t* file = m_Files.Get(m_Files.At(slot)))
            if (file->orphanCheck && file->root == element.GetHandle()) return true;
    return false;
}

// --- A search through everything ------------------------------------------------------------------------

CDataModel::OrphanSearch CDataModel::SearchAllForOrphans() const {
    DmWalk document, undo;
    OrphanSearch found;
    for (int slot = 0; slot < m_Elements.SlotCount(); ++slot) {
        const DmElementHandle_t handle = m_Elements.At(slot);
        const CDmElement* element = m_Elements.GetEvenIfInvalid(handle);
        if (!element) continue;
        const bool isValid = m_Elements.IsValid(handle);
        if (isValid && IsRootOfDocument(*element)) document.Add(element);
        if (element->m_Record.Count(DmHandleRefKind_t::Undo) > 0) {
            undo.Add(element);
            undo.AddReferences(*element);
        } else if (!isValid) {
            found.orphans.push_back(handle);
        }
    }
    while (document.Next()) {
    }
    while (undo.Next()) {
    }
    ForEachElement([&](const CDmElement& element) {
        const bool isInDocument = document.HasVisited(element);
        if (!isInDocument && !MayBeOrphaned(element.GetHandle())) return;
        if (!isInDocument && !undo.HasVisited(element))
            found.orphans.push_back(element.GetHandle());
        else if (isInDocument == element.IsHidden())
            found.moves.push_back({element.GetHandle(), isInDocument});
    });
    return found;
}

// --- A search near what has changed ---------------------------------------------------------------------

namespace {

// Finds ways from elements up to the roots of their documents, along those that refer to them. Hidden elements refer to
// nothing there.
class WaysToRoots {
public:
    explicit WaysToRoots(std::function<bool(const CDmElement&)> isRoot) : m_IsRoot(std::move(isRoot)) {}

    bool Exist(const CDmElement& from);
    bool AreTooLong() const { return m_nSteps > kMaxSteps; } // the last answer means nothing

private:
    struct Step {
        DmElementHandle_t element;
        DmReferrers::Iterator referrer; // which comes next
    };
    // Puts the element at the end of the way, unless that is known to lead nowhere. True at the end.
    bool Enter(const CDmElement& element);

    const std::function<bool(const CDmElement&)> m_IsRoot;
    std::unordered_map<DmElementHandle_t, bool> m_Known;
    std::vector<Step> m_Way;
    std::vector<DmElementHandle_t> m_Entered; // since the search began
    int m_nSteps = 0;
};

bool WaysToRoots::Enter(const CDmElement& element) {
    const DmElementHandle_t handle = element.GetHandle();
    const auto [known, isNew] = m_Known.emplace(handle, false);
    if (!isNew) return known->second;
    m_Entered.push_back(handle);
    m_Way.push_back({handle, g_pDataModel->GetReferringAttributes(handle).begin()});
    return m_IsRoot(element);
}

bool WaysToRoots::Exist(const CDmElement& from) {
    m_Way.clear();
    m_Entered.clear();
    bool isFound = Enter(from);
    while (!isFound && !m_Way.empty() && ++m_nSteps <= kMaxSteps) {
        DmReferrers::Iterator& referrer = m_Way.back().referrer;
        if (referrer == std::default_sentinel) {
            m_Way.pop_back();
            continue;
        }
        const CDmElement& owner = *(*referrer).GetOwner();
        ++referrer;
        isFound = Enter(owner);
    }
    if (!isFound) return false;
    for (const DmElementHandle_t handle : m_Entered) m_Known.erase(handle); // other ways may lead on from there
    for (const Step& step : m_Way) m_Known[step.element] = true;
    return true;
}

} // namespace

// Nothing when only a search through everything can tell.
//
// An element that leaves a document or undo was noted, or is reached from a noted one that has left. A hidden one that
// comes into a document was noted when a present element came to refer to it, or is reached from such a one. Elements
// in no file are never hidden, so what they refer to is looked at as well.
std::optional<CDataModel::OrphanSearch> CDataModel::SearchNearForOrphans() const {
    if (m_Attributes.SlotCount() > int(kHandlePlace)) return {}; // the table is full: elements don't know all referrers
    struct Place {
        bool isInDocument, isInUndo;
    };
    std::unordered_map<DmElementHandle_t, Place> places; // of all that isn't surely where it was
    std::vector<DmElementHandle_t> open = m_Noted;
    const auto addReferences = [&open](const CDmElement& element) {
        for (const CDmAttribute* attribute = element.FirstAttribute(); attribute;
             attribute = attribute->NextAttribute())
            open.insert(open.end(), attribute->GetReferences().begin(), attribute->GetReferences().end());
    };
    const auto takeNext = [&open] {
        const DmElementHandle_t handle = open.back();
        open.pop_back();
        return handle;
    };

    WaysToRoots ways([this](const CDmElement& element) { return IsRootOfDocument(element); });
    while (!open.empty()) {
        const DmElementHandle_t handle = takeNext();
        const CDmElement* element = m_Elements.GetEvenIfInvalid(handle);
        if (!element || places.contains(handle)) continue;
        const bool isValid = m_Elements.IsValid(handle);
        const Place place{isValid && ways.Exist(*element), element->m_Record.Count(DmHandleRefKind_t::Undo) > 0};
        if (place.isInDocument && !element->IsHidden() && MayBeOrphaned(handle)) continue;
        if (ways.AreTooLong() || places.size() == kMaxNoted || (!isValid && !place.isInUndo)) return {};
        places.emplace(handle, place);
        addReferences(*element);
    }

    for (bool Place::*const kind : {&Place::isInDocument, &Place::isInUndo}) {
        for (const auto& [handle, place] : places)
            if (place.*kind) addReferences(*m_Elements.GetEvenIfInvalid(handle));
        while (!open.empty()) {
            const DmElementHandle_t handle = takeNext();
            const CDmElement* element = GetElement(handle);
            const auto reached = element ? places.find(handle) : places.end();
            if (reached != places.end() && !std::exchange(reached->second.*kind, true)) addReferences(*element);
        }
    }

    OrphanSearch found;
    for (const auto& [handle, place] : places) {
        const CDmElement* element = GetElement(handle);
        if (!element || (!place.isInDocument && !MayBeOrphaned(handle))) continue;
        if (!place.isInDocument && !place.isInUndo) return {};
        if (place.isInDocument == element->IsHidden()) found.moves.push_back({handle, place.isInDocument});
    }
    std::ranges::sort(
        found.moves, {}, [](const OrphanSearch::Move& move) { return move.element.value & kHandlePlace; });
    return found;
}

// --- What follows ---------------------------------------------------------------------------------------

void CDataModel::Apply(const OrphanSearch& found) {
    for (const DmElementHandle_t orphan : found.orphans)
        if (!m_Elements.IsValid(orphan)) ShowHandle(orphan); // so that it can be destroyed
    for (const auto [handle, intoDocument] : found.moves)
        if (CDmElement* element = GetElement(handle)) SetElementPresent(*element, intoDocument); // else others took it
    for (const DmElementHandle_t orphan : found.orphans) DestroyElement(orphan);
}

void CDataModel::RunPendingOrphanSearch() {
    if (!m_bOrphanSearchPending) return;
    const CDisableUndo disableUndo;
    m_bOrphanSearchPending = false;
    if (const std::optional<OrphanSearch> found = m_bAllNoted ? std::nullopt : SearchNearForOrphans()) {
        if (m_bOrphanSearchesCompared && *found != SearchAllForOrphans())
            Plat_FatalErrorFunc("A search for orphans near what has changed has found others than one through "
                                "everything.\n");
        ForgetNoted();
        Apply(*found);
    } else {
        FindAndDeleteOrphanedElements();
    }
    ForgetUnneededIds();
}

void CDataModel::FindAndDeleteOrphanedElements() {
    const auto start = std::chrono::steady_clock::now();
    ForgetNoted();
    Apply(SearchAllForOrphans());
    const auto time = std::chrono::steady_clock::now() - start;
    const long long milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(time).count();
    if (milliseconds > 20)
        LoggingSystem_Log(LOG_GENERAL,
                          LogSeverity::Message,
                          "CDataModel::FindAndDeleteOrphanedElements() took %lldms \n",
                          milliseconds);
}
