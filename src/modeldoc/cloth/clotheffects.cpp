/*
 * Registers the cloth effect nodes with the model editor and supplies their labels, viewport
 * helpers and list choices. The effect classes hold settings; the animation markup is what refers
 * to one of them by name. On compile, its GenerateData checks the document and the effect name,
 * creates an animation event under the markup's own parent, and copies the settings into the
 * event's keys, with frames turned into seconds.
 */
#include "modeldoc/cloth/clotheffects.h"

#include "modeldoc/animation/animevents.h"
#include "modeldoc/compile.h"
#include "modeldoc/editorsupport.h"
#include "modeldoc/errorlist.h"

// Abstract, as the common base that the EFFECT entries and ClothEffectWind name. ClothBaggy and
// ClothEffectAnimEvent are registered on other bases and get nothing from this one.
MODEL_NODE(ClothEffect, CModelDocClothEffect, CModelDocTransform, .kind = MODELDOC_ABSTRACT)

#define EFFECT(Type, Class, image, text, ...)                                                                          \
    MODEL_NODE(Type,                                                                                                   \
               Class,                                                                                                  \
               CModelDocClothEffect,                                                                                   \
               .names = NAMES_CLOTH_EFFECT,                                                                            \
               .reference = REFERENCE_WIND_EFFECT,                                                                     \
               .parents = {"Softbody", __VA_ARGS__},                                                                   \
               .icon = "game:tools/images/modeldoc_editor/outliner_icon_cloth_effect" image ".png",                    \
               .description = text,                                                                                    \
               .traits = MODELDOC_TRAIT_1)
EFFECT(ClothEffectStiffen, CModelDocClothEffectStiffen, "_stiffen2", "Cloth Stiffen Effect node.")
EFFECT(ClothEffectAddGravity, CModelDocClothEffectAddGravity, "", "Cloth Stiffen Effect node.", "ClothNode")
EFFECT(ClothEffectDampenVelocity, CModelDocClothEffectDampenVelocity, "_dampen", "Cloth Slow Drag Effect node.")
EFFECT(ClothEffectSpeedup, CModelDocClothEffectSpeedup, "", "Cloth Speedup Effect node.")
EFFECT(ClothEffectSkinnedCollider, CModelDocClothEffectSkinnedCollider, "_skinned_collider",
       "Cloth Skinned Collision Effect node.")
MODEL_NODE(ClothEffectWind, CModelDocClothEffectWind, CModelDocClothEffect, .names = NAMES_CLOTH_EFFECT,
           .reference = REFERENCE_WIND_EFFECT, .parents = {"Softbody", "ClothNode"}, .icon = "cloth_effect_wind5",
           .description = "Cloth Wind Effect node.", .traits = MODELDOC_TRAIT_1, .secondParents = {"Softbody"})
MODEL_NODE(ClothBaggy, CModelDocClothEffectBaggy, CModelDocNode, .names = NAMES_CLOTH_EFFECT,
           .parents = {"Softbody", "ClothVertexMap", "ClothProxyMeshList"}, .icon = "cloth_effect_wind5",
           .description = "Cloth Baggy Effect node.", .traits = MODELDOC_TRAIT_1)
MODEL_NODE(ClothEffectAnimEvent, CModelDocClothEffectAnimEvent, CModelDocAnimMarkupBase, .parents = {"AnimFile"},
           .icon = "cloth_effect_tornado2", .description = "Apply given Cloth Effect, modulating it with time.")

// --- Effects --------------------------------------------------------------------------------------------

static constexpr const char* kAlgorithmTexts[] = {"None", "Legs"};
const ToolAttrHooks CModelDocClothEffectSkinnedCollider::kAlgorithms{.choices = ListChoices<kAlgorithmTexts>};

// Shared by the effects that have a place in the model. Both helpers read the same origin, angles
// and bone keys.
void CModelDocClothEffect::AddEffectHelpers(IModelDocHelperFactory& factory) {
    KeyValues3 parameters = HelperParameters(R"({ transform = { origin_key = "origin" angles_key = "angles"
        bone_key = "cloth_node_root_bone" transform_chain = true } })");
    AddHelper(factory, "locator_axis", parameters);
    // Set between the two calls, so the axis is requested without this flag and the wind helper
    // with it. The lookup is used unchecked, which holds as long as the literal above contains
    // "transform".
    parameters.FindMember("transform")->SetMemberBool("cloth_node_parent", true);
    AddHelper(factory, "ClothEffectWind", parameters);
}

// False means that the text was left untouched, so a caller may use it only after true.
bool CModelDocClothEffectWind::GetDisplayText(CUtlString* text, int) const {
    if (m_bIsGlobal) *text = "ClothEffect Wind [global]";
    return m_bIsGlobal;
}

bool CModelDocClothEffectBaggy::GetDisplayText(CUtlString* text, int) const {
    text->Format("ClothEffect Baggy %.2f", m_flPushOutStrength);
    return true;
}

void CModelDocClothEffectSkinnedCollider::CreateHelpers(IModelDocHelperFactory& factory) {
    // Six matches the fields cloth_node_0 to cloth_node_5; change both together.
    AddHelper(factory, "ClothElement", HelperParameters("{ nodeCount = 6 }"));
}

// --- In animations --------------------------------------------------------------------------------------

static constexpr const char* kOperationTexts[] = {"Ease in/out", "Persistent", "Stop"};
// The texts stand in the order of Operation_t, so a new operation needs its text at the same
// position.
const ToolAttrHooks CModelDocClothEffectAnimEvent::kOperations{.choices = ListChoices<kOperationTexts>};

// Returns pointers into this node, so a caller can shift the frames in place. Peak, tail and end
// have a meaning only for EASE_IN_OUT; the other operations happen at one frame and expose just
// the start.
CUtlVector<int32_t*> CModelDocClothEffectAnimEvent::GetFrameMembers() {
    if (m_nOperation != EASE_IN_OUT) return {&m_nStartFrame};
    return {&m_nStartFrame, &m_nPeakFrame, &m_nTailFrame, &m_nEndFrame};
}

ModelDocCompileStatus_t CModelDocClothEffectAnimEvent::GenerateData(IModelDocMeshFileLoader&,
                                                                    ModelDocCompileExpansion& out) {
    // Has to come first, since the scope and the event creation below both use the document.
    if (!GetDocument()) return MODELDOC_COMPILE_FAILED;
    if (m_sEffectName.empty()) {
        // The error list is optional, but the compile fails with or without it.
        if (out.m_pErrors) out.m_pErrors->ReportError(this, "Effect name is not set");
        return MODELDOC_COMPILE_FAILED;
    }
    // A named local, so it lives until the function returns and covers the creation of the event.
    const CModelDocSourceScope scope(*GetDocument(), this);
    // Effect "gust" at frame 12 gives "Effgust12". The start frame tells apart several uses of one
    // effect in an animation.
    const CUtlString name = CUtlString::CreateFormatted("Eff%s%d", m_sEffectName.Get(), m_nStartFrame);
    auto* event = GetDocument()->Create<CModelDocAnimEvent>(MakeValidModelDocName(name).Get(), GetParent());
    if (!event) return MODELDOC_COMPILE_FAILED;
    event->SetEventClass("AE_CL_CLOTH_EFFECT");
    event->m_nFrame = m_nStartFrame;

    // A reference, so each key set below lands in the event itself.
    KeyValues3& keys = event->m_EventKeys;
    keys.SetMemberString("FeEffectName", m_sEffectName);
    keys.SetMemberInt("Operation", m_nOperation);
    // Optional settings are written only when they are on or filled in; a missing key stands for
    // off or empty.
    if (m_bExecuteOnHierarchy) keys.SetMemberBool("executeOnHierarchy", true);
    if (m_bStopOnSequenceChange) keys.SetMemberBool("stop_on_seq_change", true);
    if (m_bUseLayerSequence) keys.SetMemberBool("use_layer_sequence", true);
    if (!m_sTags.empty()) keys.SetMemberString("tags", m_sTags);
    if (m_nOperation == EASE_IN_OUT) {
        const float rate = GetFrameRate(30);
        // Times count from the start frame, not from the start of the animation. With start 10,
        // peak 25, tail 40 and end 70 at 30 frames a second, the array is 0.5, 1 and 2 seconds.
        // The conversion to float keeps the fractions.
        const auto toSeconds = [&](int frame) { return (float(frame) - float(m_nStartFrame)) / rate; };
        keys.SetMemberFloatArray(
            "peaktailend", std::to_array({toSeconds(m_nPeakFrame), toSeconds(m_nTailFrame), toSeconds(m_nEndFrame)}));
    }
    return MODELDOC_COMPILE_NOTHING; // the host finds the event by itself
}

// Puts the choice of effect before the steps of the base class. "effect_name" has to match the key
// of m_sEffectName.
void CModelDocClothEffectAnimEvent::GetCreationWizardSteps(CUtlVector<ModelDocWizardStep_t>& steps) const {
    AddAttributePickerWizardStep(steps, "Pick the cloth effect:", "effect_name", REFERENCE_WIND_EFFECT, false);
    CModelDocAnimMarkupBase::GetCreationWizardSteps(steps);
}
