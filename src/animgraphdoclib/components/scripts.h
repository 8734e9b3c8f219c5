/*
 * Both classes hold settings that Compile turns into a component of the running graph. The first
 * also keeps the text of its file, which is dropped when the file name changes and read again when
 * next asked for; the second keeps names alone and offers the host's scripts as choices.
 */
#pragma once
// Components that run scripts: a file of the document's, or the game's own.

#include "animgraphdoclib/component.h"
#include "reflection/attributes.h"

class CAnimScriptComponent final : public CAnimGraphDoc_Component {
public:
    FIELDS(CAnimScriptComponent)
    FIELD(CUtlString, m_sName, "Unnamed", .label = "Name", .metadata = {{"MPropertySortPriority", 100}})
    FIELD(CUtlString, m_scriptFilename, {}, .label = "Script File", .changed = CHANGED(self.OnScriptFilenameChanged()),
          .metadata = {{"MPropertyAttributeEditor", "AssetBrowse( as )"}})
    END_FIELDS

    const CUtlString& GetName() const { return m_sName; }
    void SetName(const CUtlString& name) { m_sName = name; }
    const CUtlString& GetScriptFilename() const { return m_scriptFilename; }
    void SetScriptFilename(const CUtlString& fileName);
    // For changes made to the field itself, past the setter. The comma drops the text first and
    // makes the result true.
    bool OnScriptFilenameChanged() { return m_pScriptFile = nullptr, true; }
    // Read once, and then as it was. Null when it can't be read.
    std::shared_ptr<const CUtlString> GetScriptFile() const;

    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    void CollectUsedIDs(AnimGraphDocUsedIDs& used) const override; // what the script mentions

private:
    // Mutable because the const GetScriptFile fills it. Callers share it, so text they hold
    // outlives a change of name.
    mutable std::shared_ptr<const CUtlString> m_pScriptFile;
};

class CCPPScriptComponent final : public CAnimGraphDoc_Component {
public:
    FIELDS(CCPPScriptComponent)
    FIELD(CUtlVector<CUtlString>, m_scriptsToRun, {}, .label = "Scripts to Run", .published = "scriptsToRun",
          .metadata = {{"MPropertyAutoExpandSelf"}})
    END_FIELDS

    CSmartPtr<CAnimComponentUpdater> Compile(CAnimGraphDoc_CompileContext& context) const override;
    CUtlVector<Attribute::UI::Choice_t> GetScriptChoices() const;
};
