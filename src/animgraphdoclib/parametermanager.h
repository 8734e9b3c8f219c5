#pragma once
// The parameters of an animation-graph document.

#include "animgraph/parameters/parameters.h"
#include "animgraphdoclib/idlist.h"
#include "mathlib/color.h"

// Whoever has parameters that members of nodes can name.
class IAnimGraphDoc_ParameterProvider : public AnimGraphDocTarget {
public:
    FIELDS(IAnimGraphDoc_ParameterProvider)
    END_ROOT

    virtual int GetParameterCount() const = 0;
    int GetParameterIndex(AnimParamID id) const; // of the first with that id; -1 when there is none

    // The index must be valid. A place may be empty, and then has no name, id or type.
    virtual Reflection::Object* GetParameter(int index) const = 0; // null for an empty place
    virtual CUtlString GetParameterName(int index) const = 0;
    virtual AnimParamID GetParameterID(int index) const = 0;
    virtual AnimParamType_t GetParameterType(int index) const = 0;
    virtual uint32_t GetParameterWritableFlags(int index) const = 0; // 1: by the game, 2: by the graph
    CUtlString GetParameterIcon(int index) const;
    Color GetParameterColor(int index) const;

protected:
    ~IAnimGraphDoc_ParameterProvider() = default;
};

class CAnimGraphDoc_ParameterManager : public Reflection::Object,
                                       public IAnimGraphDoc_ParameterProvider,
                                       public CRefMT {
public:
    FIELDS(CAnimGraphDoc_ParameterManager)
    FIELD(CUtlVector<COwnedPtr<CAnimParameterBase>>, m_Parameters, {}, .label = "Parameters",
          .published = "parameters") // may hold null
    END_FIELDS

    // All give null, and change nothing, for a class or type that isn't there and for an id that is taken.
    CAnimParameterBase* AddParameter(const char* className) {
        return AddParameterWithID(className, m_Index.NewID(m_Parameters));
    }
    CAnimParameterBase* AddParameterWithID(std::string_view className, AnimParamID id);
    CAnimParameterBase* AddParameterOfType(AnimParamType_t type, AnimParamID id);
    // Copies keep the id, which may then be there twice.
    CAnimParameterBase* AddParameterCopy(const CAnimParameterBase& source);
    void ReplaceParameterAt(int index, const CAnimParameterBase& source);
    void RemoveParameter(CAnimParameterBase* parameter) { m_Index.Remove(m_Parameters, parameter); }

    // Null when there is none.
    CAnimParameterBase* GetParameterByID(AnimParamID id) const { return m_Index.Find(m_Parameters, id); }
    std::vector<const Reflection::CTypeInfo*> GetParameterTypes(bool includeDeprecated) const;

    int GetParameterCount() const override { return m_Parameters.Count(); }
    CAnimParameterBase* GetParameter(int index) const override { return m_Parameters[index].Get(); }
    CUtlString GetParameterName(int index) const override;
    AnimParamID GetParameterID(int index) const override;
    AnimParamType_t GetParameterType(int index) const override;
    uint32_t GetParameterWritableFlags(int index) const override;

    void OnLoaded(CKV3TransferLoadContext&) { m_Index.Rebuild(m_Parameters); }

private:
    AnimDocIdIndex<CAnimParameterBase, &CAnimParameterBase::m_id> m_Index;
};
