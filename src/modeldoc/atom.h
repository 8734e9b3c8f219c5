#pragma once
// What editors can select in a model document: something with attributes, and with helpers that the viewport shows.
//
// Whoever remembers an atom keeps a handle of it, which finds nothing once the atom is gone.

#include "mathlib/aabb.h"
#include "morv0/keyvalues3.h"
#include "toolattr/attributetable.h"

#include <memory>

class CModelDocAtom;
class CModelDocNode;

struct CModelDocAtomHandle {
    uint32_t m_nSerial = 0xffffffff; // no two atoms have the same
    uint32_t m_nSlot = 0xffffffff;

    bool operator==(const CModelDocAtomHandle&) const = default;
    CModelDocAtom* Resolve() const; // null when the atom is gone
};

// An atom, or a part of it that only the editor knows.
struct CModelDocAtomReference {
    int32_t m_nKind = 0; // 0: the whole atom
    CModelDocAtomHandle m_hAtom;
    uint64_t m_nPart[2] = {};

    bool operator==(const CModelDocAtomReference&) const = default;
    CModelDocAtom* ResolveWhole() const { return m_nKind == 0 ? m_hAtom.Resolve() : nullptr; }
};
template <> struct std::hash<CModelDocAtomReference> {
    size_t operator()(const CModelDocAtomReference& reference) const;
};

// The nodes that the references mean as a whole, each once.
void ResolveAtomReferencesToNodes(std::span<const CModelDocAtomReference> references, CUtlVector<CModelDocNode*>& out);

// What an editor shows of an atom in its viewport.
class IModelDocHelper {
public:
    virtual ~IModelDocHelper() = default;
    virtual void OnNameChanged(const char* /*name*/) {}
    virtual bool GetBounds(AABB_t* /*bounds*/) { return false; }
};
class IModelDocHelperFactory {
public:
    // Null when the editor has no such helper.
    virtual std::unique_ptr<IModelDocHelper> CreateHelper(CModelDocAtom* atom, const char* kind,
                                                          const KeyValues3& parameters) = 0;

protected:
    ~IModelDocHelperFactory() = default;
};

class CModelDocAtom : public IToolAttrNotifyRoot, public CToolAttrTable {
public:
    CModelDocAtom(const CModelDocAtom&) = delete;
    CModelDocAtom& operator=(const CModelDocAtom&) = delete;
    virtual ~CModelDocAtom();

    FIELDS(CModelDocAtom)
    END_ROOT

    const CModelDocAtomHandle& GetHandle() const { return m_Handle; }
    ToolAttrPath GetPath() { return {this, "CModelDocAtom", this}; }

    // The attributes that its class declares, and all that it has.
    std::span<IBaseToolAttr* const> GetStaticAttributes() const;
    void GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) override;
    IBaseToolAttr* FindAttribute(const char* name); // exact; null when there is none

    void OnPreChange(const ToolAttrPath&, IBaseToolAttr*) override {}
    void OnChanged(const ToolAttrPath&, IBaseToolAttr*) override {}

    virtual CModelDocNode* GetNode() = 0; // that it is, or belongs to
    virtual const char* GetName() const = 0;
    virtual const char* GetTypeName() const = 0;
    virtual void GetCustomEditors(CUtlVector<CUtlString>& /*names*/) const {}

    // Asks for its helpers with AddHelper.
    virtual void CreateHelpers(IModelDocHelperFactory& /*factory*/) {}
    void AddHelper(IModelDocHelperFactory& factory, const char* kind, const KeyValues3& parameters = KeyValues3());
    void ResetHelpers(IModelDocHelperFactory* factory); // null: it has none
    bool GetBounds(AABB_t* bounds) const;               // of all helpers; false when none has any

protected:
    CModelDocAtom();
    std::span<const std::unique_ptr<IModelDocHelper>> GetHelpers() const { return m_Helpers; }

private:
    std::vector<std::unique_ptr<IModelDocHelper>> m_Helpers;
    CModelDocAtomHandle m_Handle;
};
