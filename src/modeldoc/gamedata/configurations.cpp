/*
 * Turns trees of config nodes into flat lists of elements, and checks them beforehand by a walk of
 * the same shape. AddConfigElements and ValidateConfig go down through groups and references,
 * while Build and Validate start a config of its own, as picks need for their choices. Both walks
 * keep the references being followed in their context, which is how circles are found. That list
 * is put aside for a nested config and restored after it, so a pick may lead back to a config that
 * is still under way.
 */
#include "modeldoc/gamedata/configurations.h"

#include "modeldoc/errorlist.h"
#include "modeldoc/modeldoc.h"
#include "morv0/kv3text.h"
#include "morv0/logging.h"

#include <algorithm>

MODEL_NODE(BaseConfigNode, CModelDocBaseConfigNode, CModelDocNode, .kind = MODELDOC_ABSTRACT, .names = NAMES_CONFIGS,
           .reference = REFERENCE_CONFIG_PICK, .features = FEATURE_MODELCONFIG)

#define INSIDE_CONFIGS                                                                                                 \
    .parents = {"SpawnConfig", "ConfigGroup", "BaseConfigElementWithNestedConfigs", "ConfigAttachedModel"}

MODEL_NODE(ConfigGroup, CModelDocConfigGroup, CModelDocBaseConfigNode, INSIDE_CONFIGS, .icon = "config_group")
MODEL_NODE(ConfigReference, CModelDocConfigReference, CModelDocBaseConfigNode, INSIDE_CONFIGS,
           .icon = "config_reference")
MODEL_NODE(SpawnConfig, CModelDocSpawnConfig, CModelDocConfigGroup, .kind = MODELDOC_SINGLETON,
           .features = FEATURE_EDITORCONFIG, .parents = {"RootNode"}, .icon = "spawn_config")
MODEL_NODE(DynamicConfig, CModelDocDynamicConfig, CModelDocConfigGroup, .features = FEATURE_EDITORCONFIG,
           .parents = {"DynamicConfigList"}, .icon = "dynamic_config", .traits = MODELDOC_TRAIT_1,
           .replacements = {"DynamicConfigReplacements"})
PLAIN_MODEL_NODE(EditorDynamicConfig, "DynamicConfig", .parents = {"DynamicConfigList"},
                 .icon = "editor_dynamic_config", .traits = MODELDOC_TRAIT_1,
                 .replacements = {"DynamicConfigReplacements"})

// --- What is in a configuration -------------------------------------------------------------------------

CUtlVector<CModelDocBaseConfigNode*> CModelDocBaseConfigNode::GetConfigNodes() const {
    // Folders are looked through as if their content stood directly in the config. Disabled nodes
    // and children of other classes are left out, so neither building nor validation sees them.
    return GetChildrenOfType<CModelDocBaseConfigNode>(ModelDocDepth::Folders, FIND_ENABLED);
}

void CModelDocBaseConfigNode::AddConfigElements(ModelConfigBuildContext& context, Elements& out) const {
    // A group has no record of its own: its children's elements go into the caller's list, in the
    // order of the nodes.
    for (const CModelDocBaseConfigNode* node : GetConfigNodes()) node->AddConfigElements(context, out);
}

bool CModelDocBaseConfigNode::ValidateConfig(ModelConfigValidation& validation) const {
    // Stops at the first child that fails, so errors in later ones show up after that one is
    // mended. A config without children is valid.
    return std::ranges::all_of(GetConfigNodes(), [&](const auto* node) { return node->ValidateConfig(validation); });
}

// Each call starts with a fresh ModelConfigValidation, so nothing remembered from one config
// carries over to the check of another.
void CModelDocDynamicConfig::Validate(CModelDocErrorList& errors, int) const {
    ModelConfigValidation{errors}.Validate(*this);
}

void CModelDocSpawnConfig::Validate(CModelDocErrorList& errors, int) const {
    ModelConfigValidation{errors}.Validate(*this);
}

// --- References -----------------------------------------------------------------------------------------

const CModelDocBaseConfigNode* CModelDocConfigReference::FindTarget() const {
    // Null without a document, for a name that isn't found, and for a node of another class.
    // FollowReference reports all three as a bad reference.
    const CModelDoc* document = GetDocument();
    return dynamic_cast<CModelDocBaseConfigNode*>(
        document ? document->FindNodeByName(NAMES_CONFIGS, m_ConfigReference.Get()) : nullptr);
}

// Calls `use` with the target. Configurations may refer to each other in a circle, which is an error like a target that
// doesn't exist.
template <class Context, class Use>
static auto FollowReference(const CModelDocConfigReference& reference, Context& context, const Use& use) {
    const CModelDocBaseConfigNode* target = reference.FindTarget();
    // Compares reference nodes and not targets. If group A holds a reference to A, following it
    // pushes the reference, A's children lead to the same node again, and this second visit is the
    // circle. The result is then the empty value of its type: false or null.
    const bool isCircle = context.m_OpenReferences.HasElement(&reference);
    decltype(use(*target)) result{};
    if (!target || isCircle) {
        context.m_Errors.ReportError(&reference,
                                     isCircle ? "Config reference '%s' leads back to itself"
                                              : "Bad config reference '%s'",
                                     reference.m_ConfigReference.Get());
        return result;
    }
    // Open just while `use` runs. Following the same reference again later is no circle.
    context.m_OpenReferences.push_back(&reference);
    result = use(*target);
    context.m_OpenReferences.pop_back();
    return result;
}

void CModelDocConfigReference::AddConfigElements(ModelConfigBuildContext& context, Elements& out) const {
    // Two references in each configuration to the next one double the elements each time.
    constexpr int kMostReferences = 10000, kMostElements = 100000;
    // The count covers one config, as Build sets it to 0 for each. With two references per level,
    // 12 levels follow 2 + 4 + ... + 4096 = 8190 references and pass; a 13th would bring it to
    // 16382, so the error comes at number 10001.
    if (++context.m_nFollowed > kMostReferences || out.Count() > kMostElements)
        return context.m_Errors.ReportError(
            this, "Config reference '%s' makes the config too large", m_ConfigReference.Get());
    FollowReference(*this, context, [&](const CModelDocBaseConfigNode& target) {
        target.AddConfigElements(context, out);
        // FollowReference stores what `use` returns, so a value is needed even though this one
        // isn't looked at.
        return true;
    });
}

bool CModelDocConfigReference::ValidateConfig(ModelConfigValidation& validation) const {
    return FollowReference(*this, validation, [&](const CModelDocBaseConfigNode& target) {
        const auto known = validation.m_Results.find(&target); // each is looked at once
        if (known != validation.m_Results.end()) return known->second;
        const bool isValid = target.ValidateConfig(validation);
        // Stored once the target is finished. A target still under way isn't in the map, so a
        // circle goes on to FollowReference and is reported there.
        validation.m_Results[&target] = isValid;
        return isValid;
    });
}

bool ModelConfigValidation::Validate(const CModelDocBaseConfigNode& node) {
    if (const auto* reference = dynamic_cast<const CModelDocConfigReference*>(&node))
        return FollowReference(
            *reference, *this, [&](const CModelDocBaseConfigNode& target) { return Validate(target); });
    // A config that was begun before counts as valid here, because its real result goes to the
    // call that began it. This also ends the recursion when a pick leads back to its own config.
    if (!m_Begun.insert(&node).second) return true;
    // The nested config is built on its own, so a reference that is open outside it mustn't count
    // as a circle inside.
    const auto open = std::exchange(m_OpenReferences, {});
    const bool isValid = node.ValidateConfig(*this);
    m_OpenReferences = open;
    return isValid;
}

bool CModelDocConfigReference::GetDisplayText(CUtlString* text, int) const {
    text->Format("-> %s", m_ConfigReference.Get());
    return true;
}

// --- Building -------------------------------------------------------------------------------------------

CModelConfig* ModelConfigBuildContext::Build(const CModelDocBaseConfigNode& node, const char* givenName) {
    // Asked before the lookup below and before references are followed. A reference isn't of this
    // type itself, but its target comes through here in turn.
    if (node.IsA("EditorDynamicConfig") && !m_bAllowEditorOnly) {
        m_Errors.ReportError(&node, "Runtime is referencing editor-only config '%s'", node.GetName());
        return nullptr;
    }
    if (const auto* reference = dynamic_cast<const CModelDocConfigReference*>(&node))
        return FollowReference(*reference, *this, [&](const CModelDocBaseConfigNode& target) { return Build(target); });
    // Also finds a config whose elements are still being added, so a pick can name the config that
    // it stands in.
    if (const auto built = m_ByNode.find(&node); built != m_ByNode.end()) return built->second;

    CUtlString name = givenName ? givenName : node.GetName();
    if (name.empty()) name.Format("@unnamed_%d", m_nUnnamed++);
    // Names are unique within the context. A node that fails here isn't entered in m_ByNode, so
    // the next request for it reports the error again.
    if (!m_Names.insert(name).second) {
        m_Errors.ReportError(&node, "Duplicate model config '%s'", name.Get());
        return nullptr;
    }
    // The configs are held by pointer, so `config` stays good when nested calls of Build add more
    // to m_Configs.
    CModelConfig* config = m_Configs.emplace_back(std::make_unique<CModelConfig>()).get();
    config->m_ConfigName = name;
    // Has to come before AddConfigElements. Otherwise a pick that leads back here would find the
    // name taken and report a duplicate.
    m_ByNode.emplace(&node, config);
    m_Errors.m_ContextNodes.push_back(&node);
    // Both belong to the config being built: the nested one starts with a count of 0 and no open
    // references, and the outer one gets its own back afterwards.
    const int followed = std::exchange(m_nFollowed, 0);
    const auto open = std::exchange(m_OpenReferences, {});
    node.AddConfigElements(*this, config->m_Elements);
    m_OpenReferences = open;
    m_nFollowed = followed;
    m_Errors.m_ContextNodes.pop_back();
    return config;
}
