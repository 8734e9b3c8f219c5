/*
 * Declares the types that the schema tests save, load, copy and compare. Small value types join
 * through the macros of type.h, with their helper functions declared above the macro lines that
 * look for them. Nodes derive from CBaseNode: a CGroupNode holds children by smart pointer, so
 * nodes can nest, while a CPieceNode is a leaf with a wide range of member types. FIELDS blocks
 * describe members to the schema code; m_nWatched and m_nGrams stand outside them and reach
 * documents through hooks and a property.
 */
#pragma once
// A small family of classes with members of every kind.

#include "mathlib/color.h"
#include "morv0/containers.h"
#include "morv0/refcount.h"
#include "schemalib/class_list.h"
#include "schemalib/platform_types.h"

struct Point {
    // FLOATS_TYPE below treats a point as 3 floats in a row, so its count must change together
    // with these members.
    float x = 0, y = 0, z = 0;
};
FLOATS_TYPE(Point, 3)

// Refers to a model by name.
struct ModelName {
    CUtlString name;
};
void GetResourceName(const ModelName& model, CUtlString& name);
// Being declared before RESOURCE_TYPE makes `keepsName` true, so a model can be loaded from its
// name without any service.
void SetResourceName(ModelName& model, const char* name);
RESOURCE_TYPE(ModelName, "kmdl")

// Refers to a loaded material.
struct MaterialHandle {
    CUtlString loaded;
};
// No SetResourceName goes with it, so `setName` is null and loading a material takes the context's
// "RESL" service.
void GetResourceName(const MaterialHandle& material, CUtlString& name);
RESOURCE_TYPE(MaterialHandle, "kmat")

// Saved as "from..to".
struct Range {
    int from = 0, to = 0;
    // CustomType compares with ==, because Range has no IsEqual.
    bool operator==(const Range&) const = default;
};
void ChangeValue(Range& range);
CUSTOM_TYPE(Range)

#define PIECE_SHAPES(ROW) ROW(Box, 0) ROW(Ball, 1, "Round Ball", "Rolls") ROW(Mesh, -2)
ENUM(PieceShape_t, int16_t, PIECE_SHAPES)

#define PIECE_SIZES(ROW) ROW(Small, 0) ROW(Large, 7)
ENUM(PieceSize_t, uint8_t, PIECE_SIZES)

struct CPieceId {
    FIELDS(CPieceId)
    FIELD(uint32_t, m_id, 0xffffffff)
    END_FIELDS
    bool operator<(const CPieceId& other) const { return m_id < other.m_id; }
    // Looks at m_id alone, as HashKey does, so ids that are equal also hash alike when they are
    // keys of PiecesById.
    bool operator==(const CPieceId& other) const { return m_id == other.m_id; }
};
uint32_t HashKey(const CPieceId& id);

class CBaseNode : public CRefMT {
    FIELDS(CBaseNode)
    FIELD(int, m_nId, -1)
    FIELD(CUtlString, m_Name, "node")
    END_ROOT

    virtual int Cost() const = 0;
};

// Documents that lack the number mean 0 by that.
struct CPieceHandle {
    // A new handle holds 255, which lets a test tell "set to 0 by the load" from "left alone". The
    // rule itself is `missingMembersAreNull` on the CLASS line.
    FIELDS(CPieceHandle)
    FIELD(uint8_t, m_Value, 255)
    END_FIELDS
};

class IWatcher {
public:
    virtual ~IWatcher() = default;
    // Not a FIELD: CGroupNode writes it as "watched" in SaveWatched and reads it back in
    // LoadWatched.
    int m_nWatched = 0;
};

// Its base part does not begin where the object does.
class CGroupNode : public IWatcher, public CBaseNode {
public:
    // Counts direct children only: a group of two groups costs 2, whatever those hold.
    int Cost() const override { return int(m_Children.size()); }
    void SaveWatched(CKV3TransferSaveContext& context) const;
    void LoadWatched(CKV3TransferLoadContext& context);

    FIELDS(CGroupNode)
    FIELD(CUtlVector<CSmartPtr<CBaseNode>>, m_Children)
    END_FIELDS
};

class CPieceNode : public CBaseNode {
    using NamedIds = std::map<CUtlString, int>;
    using PiecesById = CUtlHashtable<CPieceId, CPieceId>;

public:
    CPieceNode() { m_Name = "piece"; } // another default than the base's
    int Cost() const override { return 1; }
    // Whole kilograms, rounded toward zero: 2500 grams give 2, and setting that 2 again would
    // leave 2000.
    int GetWeight() const { return m_nGrams / 1000; }
    void SetWeight(int kilograms) { m_nGrams = kilograms * 1000; }

    FIELDS(CPieceNode)
    FIELD(bool, m_bVisible, true)
    FIELD(int8_t, m_nInt8)
    FIELD(uint8_t, m_nUInt8, 5)
    FIELD(uint16_t, m_nUInt16)
    FIELD(int64_t, m_nInt64)
    FIELD(uint64_t, m_nUInt64)
    FIELD(float, m_flFade, 2.5f, .key = "fade", .label = "Fade Time", .min = 0, .max = 60,
          .state = STATE(self.m_bVisible ? Editable : Hidden))
    FIELD(double, m_flExact, 0.1)
    FIELD(Point, m_vOrigin, Point(1, 2, 3))
    FIELD(Color, m_Color, Color(255, 0, 0, 255))
    FIELD(PieceShape_t, m_nShape, PieceShape_t::Ball)
    FIELD(PieceSize_t, m_nSize)
    FIELD(CPieceId, m_Id)
    FIELD(std::unique_ptr<CPieceId>, m_pOtherId)
    FIELD(CUtlVector<bool>, m_Bools)
    FIELD(CUtlVector<float>, m_Floats)
    FIELD(CUtlVector<CPieceId>, m_Ids)
    FIELD(CUtlVector<CUtlVector<CUtlString>>, m_Names)
    FIELD(int[3], m_Corners)
    FIELD(NamedIds, m_ByName)
    FIELD(PiecesById, m_ById)
    FIELD(ModelName, m_Model)
    FIELD(MaterialHandle, m_Material)
    FIELD(Range, m_Range)
    FIELD(KeyValues3, m_Extra)
    FIELD(CUtlBinaryBlock, m_Bytes)
    FIELD(CGlobalSymbol, m_Symbol)
    FIELD(CUtlStringToken, m_Token)
    PROP(int, "weight", GetWeight, SetWeight, .label = "Weight")
    FIELD(int, m_nTimesShown, 0, .notStored = true)
    END_FIELDS

private:
    // Starts at 2 kilograms. Documents see it only through the "weight" property, not as a member
    // of its own.
    int m_nGrams = 2000;
};

extern const ClassList g_SampleClasses;
