#pragma once
// A part of a terrain's graph that looks like one element from outside. Two kinds of elements inside are its border:
// one offers what comes in, the other one takes what goes out.

#include "mapdoc/terrain/terrainelement.h"

class CMapTerrainGroupBase : public CMapTerrainElement {
public:
    FIELDS(CMapTerrainGroupBase)
    FIELD(CUtlVector<CTerrainInput>, m_Inputs, {}, .key = "inputs", .label = "Inputs",
          .metadata = {{"auto_expand", 1}, {"fixed_length", 1}}) // as the elements inside name them
    END_FIELDS

    void GetInputs(CUtlVector<CTerrainInput*>& inputs) override;
    void GetOutputNames(CUtlVector<CUtlString>& names) const override;
    CMapTerrainLayer* FindOutput(const char* name, int depth = 0) const override;

    void OnAddedToMapDoc(CMapDoc* document) override;
    void OnEdited(const MapNodeEdit_t& edit) override;

protected:
    void SyncInputs(); // inputs whose names stay keep their sources
};

class CMapTerrainGroup : public CMapTerrainGroupBase {
public:
    FIELDS(CMapTerrainGroup)
    END_FIELDS
    CMapNode* GetContentNode() const override { return const_cast<CMapTerrainGroup*>(this); }
};

class CMapTerrainGroupInputs : public CMapTerrainElement {
public:
    FIELDS(CMapTerrainGroupInputs)
    FIELD(CUtlVector<CUtlString>, m_ExternalInputs, {}, .key = "externalInputs", .label = "External Inputs",
          .metadata = {{"auto_expand", 1}})
    END_FIELDS
    void GetOutputNames(CUtlVector<CUtlString>& names) const override;
    CMapTerrainLayer* FindOutput(const char* name, int depth = 0) const override;
};

// An output of a group, named by the user.
struct CTerrainGroupOutput : CTerrainInput {
    FIELDS(CTerrainGroupOutput)
    PROP(CUtlString, "inputName", GetName, SetName, .label = "Name", .notStored = true)
    END_FIELDS
    CUtlString GetName() const { return m_Name; }
    void SetName(const CUtlString& name) { m_Name = name; }
};

// Outputs that change places in the list exchange their sources alone.
template <> struct TypeOf<CUtlVector<CTerrainGroupOutput>> {
    using Outputs = CUtlVector<CTerrainGroupOutput>;
    static void* Operate(int operation, void* vector, intptr_t i, intptr_t j) {
        if (operation == VECTOR_SWAP) {
            auto& outputs = *static_cast<Outputs*>(vector);
            std::swap(outputs[i].m_Name, outputs[j].m_Name); // back again
        }
        return OperateOnVector<Outputs>(operation, vector, i, j);
    }
    static constexpr TypeInfo type = [] {
        TypeInfo type = VectorType<Outputs>::type;
        type.vector = &Operate;
        return type;
    }();
};

class CMapTerrainGroupOutputs : public CMapTerrainElement {
public:
    FIELDS(CMapTerrainGroupOutputs)
    FIELD(CUtlVector<CTerrainGroupOutput>, m_InternalInputs, {}, .key = "internalInputs", .label = "Group Outputs")
    END_FIELDS
    void GetInputs(CUtlVector<CTerrainInput*>& inputs) override {
        for (CTerrainInput& input : m_InternalInputs) inputs.push_back(&input);
    }
};
