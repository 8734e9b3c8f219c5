/*
 * Gives every atom a handle that can outlive it, and the attributes and helpers that editors work
 * with. The constructor registers the atom and the destructor removes it, so a handle resolves to
 * the atom while it lives and to null afterwards. The registry is shared by all documents and
 * guarded by one mutex.
 */
#include "modeldoc/atom.h"

#include "modeldoc/node.h"
#include "modeldoc/nodetypes.h"
#include "morv0/containers.h"

#include <mutex>

CLASS(CModelDocAtom, void)

// --- Handles --------------------------------------------------------------------------------------------

namespace {

// Slots are used again, serials aren't. Documents on several threads share them.
struct Registry {
    std::mutex mutex;
    std::vector<CModelDocAtom*> atoms;
    std::vector<uint32_t> freeSlots;
    uint32_t nextSerial = 0;
};
Registry& GetRegistry() {
    static auto& registry = *new Registry; // atoms may outlive every static object
    return registry;
}

// The first atom gets serial 0 in slot 0. Once it is gone, the next gets serial 1 in the same
// slot, and the old handle no longer matches.
CModelDocAtomHandle Register(CModelDocAtom* atom) {
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    // A new slot goes through the free list too, so the code below has one case only.
    if (registry.freeSlots.empty()) {
        registry.freeSlots.push_back(uint32_t(registry.atoms.size()));
        registry.atoms.push_back(nullptr);
    }
    const CModelDocAtomHandle handle{registry.nextSerial++, registry.freeSlots.back()};
    registry.freeSlots.pop_back();
    registry.atoms[handle.m_nSlot] = atom;
    return handle;
}

// Must run once for each handle: a slot freed twice would be given to two atoms.
void Unregister(const CModelDocAtomHandle& handle) {
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    registry.atoms[handle.m_nSlot] = nullptr;
    registry.freeSlots.push_back(handle.m_nSlot);
}

} // namespace

CModelDocAtom* CModelDocAtomHandle::Resolve() const {
    Registry& registry = GetRegistry();
    std::lock_guard lock(registry.mutex);
    CModelDocAtom* atom = m_nSlot < registry.atoms.size() ? registry.atoms[m_nSlot] : nullptr;
    // The slot may belong to a later atom by now, so the serial decides. The lock ends here, and
    // the pointer is good only as long as the atom lives.
    return atom && atom->GetHandle().m_nSerial == m_nSerial ? atom : nullptr;
}

size_t std::hash<CModelDocAtomReference>::operator()(const CModelDocAtomReference& reference) const {
    // The slot is left out, as the serial already tells atoms apart. Each part is mixed into the
    // hash so far, so their order matters.
    size_t hash = size_t(reference.m_hAtom.m_nSerial) << 32 | uint32_t(reference.m_nKind);
    for (uint64_t part : reference.m_nPart) hash = (hash ^ part) * 0x9e3779b97f4a7c15 + (hash >> 29);
    return hash;
}

void ResolveAtomReferencesToNodes(std::span<const CModelDocAtomReference> references, CUtlVector<CModelDocNode*>& out) {
    // Several references may lead to one node, which is listed once. Those that resolve to nothing
    // or to another kind of atom are skipped.
    CUtlOrderedSet<CModelDocNode*> nodes;
    for (const CModelDocAtomReference& reference : references)
        if (CModelDocAtom* atom = reference.ResolveWhole())
            if (auto* node = dynamic_cast<CModelDocNode*>(atom)) nodes.Add(node);
    out.assign(nodes.begin(), nodes.end());
}

// --- Atoms ----------------------------------------------------------------------------------------------

CModelDocAtom::CModelDocAtom() : CToolAttrTable(kModelNodeAttributes), m_Handle(Register(this)) {}
CModelDocAtom::~CModelDocAtom() { Unregister(m_Handle); }

std::span<IBaseToolAttr* const> CModelDocAtom::GetStaticAttributes() const {
    return GetToolAttributes(GetClassInfo(), kModelNodeAttributes);
}

void CModelDocAtom::GetAttributes(const ToolAttrPath&, CUtlVector<IBaseToolAttr*>& attributes) {
    const std::span<IBaseToolAttr* const> own = GetStaticAttributes();
    // Replaces what the caller had in the list instead of adding to it.
    attributes.assign(own.begin(), own.end());
}

IBaseToolAttr* CModelDocAtom::FindAttribute(const char* name) {
    CUtlVector<IBaseToolAttr*> attributes;
    GetAttributes(GetPath(), attributes);
    return FindToolAttribute(attributes, name, false);
}

void CModelDocAtom::AddHelper(IModelDocHelperFactory& factory, const char* kind, const KeyValues3& parameters) {
    // A factory may have no helper of this kind. Null isn't stored, so the loops over helpers
    // needn't check for it.
    if (std::unique_ptr<IModelDocHelper> helper = factory.CreateHelper(this, kind, parameters))
        m_Helpers.push_back(std::move(helper));
}

void CModelDocAtom::ResetHelpers(IModelDocHelperFactory* factory) {
    // The old helpers go before new ones are made, and a null factory just removes them.
    m_Helpers.clear();
    if (factory) CreateHelpers(*factory);
}

bool CModelDocAtom::GetBounds(AABB_t* bounds) const {
    bool any = false;
    // Cleared first, so the caller gets an empty box along with false if no helper has bounds.
    bounds->Clear();
    for (const std::unique_ptr<IModelDocHelper>& helper : m_Helpers) {
        AABB_t own;
        if (!helper->GetBounds(&own)) continue;
        bounds->AddBox(own);
        any = true;
    }
    return any;
}
