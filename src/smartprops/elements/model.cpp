// Places a model. All others only decide where and how often.

#include "smartprops/context.h"

// Adds one model instance per evaluation, with placement and tint copied from the current state.
// Model name, scale and material group are read through the context, so each evaluation resolves
// them anew.
class CSmartPropElement_Model : public CSmartPropElement {
public:
    FIELDS(CSmartPropElement_Model)
    FIELD(CSmartPropAttributeModelName, m_sModelName, {}, .help = "Name of the model resource (.kmdl) to place.",
          .metadata = {{"MPropertyAutoRebuildOnChange"}})
    FIELD(CSmartPropAttributeMaterialGroup, m_MaterialGroupName, {}, .label = "Material Group",
          .help = "Specifies the name of the material group (skin) to use when displaying the specified model.",
          .metadata = {{"MPropertyAttributeEditor", "SmartPropAttributeEditor( MaterialGroup:m_sModelName )"}})
    FIELD(CSmartPropAttributeVector, m_vModelScale, Vector(1, 1, 1),
          .help = "Scale factor (may be non-uniform) to be applied directly to the model (in the model's local space).")
    END_FIELDS

    void Evaluate(CSmartPropEvaluationContext& context, CSmartPropEvaluationResult& result) const override {
        // A reference to the added instance, so the assignments below fill it in place within the
        // result.
        SmartPropOutputInstance_t& instance = result.AddModelInstance(m_sModelName.GetResourceName(context));
        instance.elementPath = context.m_ElementPath;
        instance.transform = context.m_State.transform;
        // Kept apart from the transform, which goes out as the state has it.
        instance.scale = m_vModelScale.GetVector(context);
        instance.tint = context.m_State.tint;
        const CUtlString materialGroup = m_MaterialGroupName.GetString(context);
        // An empty name, or default in any letter case, leaves the attribute unset, so only a
        // group that differs from the default is written.
        if (!materialGroup.IsEmpty() && K_stricmp_fast(materialGroup, "default") != 0)
            instance.attributes.SetMemberString("materialGroup", materialGroup);
    }
};
CLASS(CSmartPropElement_Model, CSmartPropElement, .label = "Model",
      .help = "Places a model as the child of an element.",
      .metadata = {{"MKDataOutlinerAssetNameExpr", "m_sModelName"}})
