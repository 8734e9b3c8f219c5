#pragma once
// What the configurations of a model make of an instance of it: other models that it carries, and how it looks.

#include "modeldata/modelconfigapply.h"
#include "modeldata/modelstate.h"

class CBaseToolsModelInstance;
class CToolModelInstance_ConfigNode;

class CModelAttachedPreviews {
public:
    explicit CModelAttachedPreviews(CBaseToolsModelInstance& model) : m_Model(model) {}
    ~CModelAttachedPreviews(); // with the models that it has attached
    CModelAttachedPreviews(const CModelAttachedPreviews&) = delete;

    // Whether anything has changed. Without choices, those that were made before hold.
    bool Show(std::string_view config, bool isShown, const KeyValues3* choices);
    void Refresh(); // the model or its state is another one
    void ApplyTo(CModelState& state) const;
    ModelConfigAffectedState_t GetAffectedState() const;

private:
    struct Preview_t {
        CUtlString config;
        KeyValues3 choices{};             // also those that chance has made
        ModelConfigTargetState_t state{}; // of the model itself
        std::vector<CToolModelInstance_ConfigNode*> models{};
    };
    void Attach(Preview_t& preview);
    void Release(Preview_t& preview);

    CBaseToolsModelInstance& m_Model;
    std::vector<Preview_t> m_Previews;
};
