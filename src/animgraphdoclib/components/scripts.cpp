/*
 * Compiles two components: one names a script file of the document's, the other lists scripts that
 * the game offers. For the first, the text is read on demand and kept, so that the ids it mentions
 * can be collected; Compile doesn't use that copy but hands the file name to the context. The
 * second turns names into symbols, in their order.
 */
#include "scripts.h"

#include "animgraph/component.h"
#include "animgraph/components/scripts.h"
#include "animgraphdoclib/attributes.h"
#include "animgraphdoclib/compilecontext.h"
#include "morv0/symbols.h"

static void ReflectScript(Reflection::CTypeInfo& type) {
    using Component = CAnimScriptComponent;
    type.AddAttribute(Attribute::Deprecated());
    type.AddAttribute(Attribute::ObjectName({&Component::GetName, &Component::SetName}));
}
REFLECTED_CLASS(CAnimScriptComponent, CAnimGraphDoc_Component, .label = "Script Component",
                .icon = "game:tools/images/animgraph_editor/animgraph_icon_script.png", .reflect = ReflectScript)

static void ReflectCPPScript(Reflection::CTypeInfo& type) {
    type.AddAttribute(Attribute::AnimGraph::LimitOne());
    type.AddAttribute(Attribute::AnimGraph::UseReflectionEditor());
    type.FindField("scriptsToRun")->AddAttribute(Attribute::UI::EditComboBox(&CCPPScriptComponent::GetScriptChoices));
}
REFLECTED_CLASS(CCPPScriptComponent, CAnimGraphDoc_Component, .label = "CPPScript Component",
                .reflect = ReflectCPPScript)

// --- A file ---------------------------------------------------------------------------------------------

void CAnimScriptComponent::SetScriptFilename(const CUtlString& fileName) {
    // The text belongs to the old name. Setting the same name again keeps what was read.
    if (fileName != m_scriptFilename) m_pScriptFile = nullptr;
    m_scriptFilename = fileName;
}

std::shared_ptr<const CUtlString> CAnimScriptComponent::GetScriptFile() const {
    CUtlVector<CUtlString> errors; // the compile reports them
    // A failed read leaves the pointer null, so the next call tries again, as it does after a call
    // made before there was a graph.
    if (!m_pScriptFile && GetGraph())
        m_pScriptFile = GetGraph()->GetScriptEditManager().GetScriptFile(m_scriptFilename, errors);
    return m_pScriptFile;
}

void CAnimScriptComponent::CollectUsedIDs(AnimGraphDocUsedIDs& used) const {
    // A script that can't be read adds no ids.
    if (const auto script = GetScriptFile()) CollectIDsNamedInText(*script, GetGraph(), used);
}

CSmartPtr<CAnimComponentUpdater> CAnimScriptComponent::Compile(CAnimGraphDoc_CompileContext& context) const {
    CSmartPtr<CAnimScriptComponentUpdater> updater(new CAnimScriptComponentUpdater);
    updater->m_name = m_sName;
    updater->m_hScript = context.AddScriptFile(*this, AnimScriptType::ANIMSCRIPT_FUSE_GENERAL, m_scriptFilename);
    // An empty name ends here, too. The updater is still returned, with a handle that isn't valid.
    if (!updater->m_hScript.IsValid())
        context.Error(this, "Failed to create handle for script: %s", m_scriptFilename.Get());
    return updater;
}

// --- The game's -----------------------------------------------------------------------------------------

CUtlVector<Attribute::UI::Choice_t> CCPPScriptComponent::GetScriptChoices() const {
    CUtlVector<Attribute::UI::Choice_t> choices{{}}; // the first is none
    // Without a host, the choice of none remains. Script i of the host becomes entry i + 1, so its
    // second one is at 2.
    for (int i = 0; g_pZephra2Host && i < g_pZephra2Host->GetCPPScriptCount(); ++i) {
        const CUtlString name = g_pZephra2Host->GetCPPScriptName(i);
        choices.push_back({name, name});
    }
    return choices;
}

CSmartPtr<CAnimComponentUpdater> CCPPScriptComponent::Compile(CAnimGraphDoc_CompileContext&) const {
    CSmartPtr<CCPPScriptComponentUpdater> updater(new CCPPScriptComponentUpdater);
    updater->m_name = "CPPScript Component";
    // Empty and repeated names are kept, so positions match the document's.
    for (const CUtlString& script : m_scriptsToRun) updater->m_scriptsToRun.push_back(MakeGlobalSymbol(script));
    return updater;
}
