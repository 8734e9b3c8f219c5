/*
 * Implements nodes whose keys are declared by a class of the game's FGD instead of by C++ fields.
 * A node holds the name of the class and a KV3 table; the class is looked up by that name whenever
 * it is needed, and its variables and helpers decide on defaults, editors, conversion and output.
 * The lookup may give null, so methods that go through variables or helpers test it first. Edits
 * call MarkModified() before they touch the table. For the compiled model the table is copied as a
 * whole.
 */
#include "modeldoc/gamedata/gamedata.h"

#include "fgdlib/kv3values.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/placement.h"
#include "toolattr/walk.h"

#include <algorithm>

MODEL_NODE(GameDataNode, CModelDocGameData, CModelDocNode, .kind = MODELDOC_ABSTRACT,
           .parents = {"GameDataList", "BreakPieceEmbedded"})
MODEL_NODE(GenericGameData, CModelDocGenericGameData, CModelDocGameData, .icon = "generic_game_keys")
MODEL_NODE(BreakCommand, CModelDocBreakCommand, CModelDocGenericGameData, .icon = "break_command",
           .description = "Special operation to execute when this model breaks.")

// --- The class and its keys -----------------------------------------------------------------------------

void CModelDocGenericGameData::SetGameClass(const char* name) {
    // Setting the same name again must not count as an edit, nor convert the keys from a class to
    // itself.
    if (m_GameClass == name) return;
    MarkModified();
    // Has to be fetched before m_GameClass changes, because GetKeyClass() goes by that name.
    // Afterwards both calls would give the new class, and the keys of the former one couldn't be
    // told apart.
    const CFGDClass* former = GetKeyClass();
    m_GameClass = name;
    ChangeGameKeyClass(m_GameKeys, former, GetKeyClass());
    MarkDirty(MODELDOC_SHOWN_ATTRIBUTES);
}

void CModelDocGenericGameData::PostLoad(int) {
    // No MarkModified() here, unlike in the edits: opening a document doesn't make it a changed
    // one. With an unknown class the keys stay as they were loaded.
    if (const CFGDClass* fgdClass = GetKeyClass()) ApplyClassDefaults(m_GameKeys, *fgdClass);
}

bool CModelDocGenericGameData::GetGameKeyText(const char* key, CUtlString* text) const {
    // The :: is needed, since within the class the plain name finds this method and hides the free
    // function.
    return ::GetGameKeyText(GetKeyClass(), m_GameKeys, key, text);
}

void CModelDocGenericGameData::SetGameKeyText(const char* key, const char* text) {
    // Returns before MarkModified(), so a key that isn't there leaves the node unmodified as well.
    if (!m_GameKeys.FindMember(key)) return;
    MarkModified();
    ::SetGameKeyText(GetKeyClass(), m_GameKeys, key, text);
}

// --- For editors ----------------------------------------------------------------------------------------

void CModelDocGenericGameData::GetAttributes(const ToolAttrPath& path, CUtlVector<IBaseToolAttr*>& attributes) {
    CModelDocGameData::GetAttributes(path, attributes);
    AppendGameKeyAttributes(*this, attributes);
}

bool CModelDocGenericGameData::RemoveDynamicAttribute(IBaseToolAttr* attribute) {
    // A name in the table is a game key and is handled here; anything else is left to the base
    // class.
    if (!m_GameKeys.FindMember(attribute->GetName())) return CModelDocGameData::RemoveDynamicAttribute(attribute);
    MarkModified();
    MarkDirty(MODELDOC_DYNAMIC_ATTRIBUTES);
    m_GameKeys.RemoveMember(attribute->GetName());
    return true;
}

void CModelDocGenericGameData::GetTableLocalization(const ToolAttrPath&, CUtlString* tokenSet, CUtlString* key) {
    const CFGDClass* fgdClass = GetKeyClass();
    if (!fgdClass) return;
    *tokenSet = fgdClass->m_ContextName;
    // For a class named prop_data the key is "Element.prop_data". An unknown class leaves both
    // texts as the caller gave them.
    key->Format("Element.%s", fgdClass->m_Name.Get());
}

// These say something else than the name of a helper.
static constexpr const char *kSuppressed = "suppress_from_model_kv", *kList = "game_data_list",
                            *kEditor = "custom_editor_widget", *kDeprecated = "deprecated";

void CModelDocGenericGameData::GetCustomEditors(CUtlVector<CUtlString>& names) const {
    // Helper names are compared without regard to case. One without a parameter is passed over, as
    // it names no editor; several are collected in the order of the class.
    if (const CFGDClass* fgdClass = GetKeyClass())
        for (const CFGDClassHelper& helper : fgdClass->m_Helpers)
            if (K_stricmp_fast(helper.name, kEditor) == 0 && !helper.parameters.empty())
                names.push_back(helper.parameters[0]);
}

void CModelDocGenericGameData::CreateHelpers(IModelDocHelperFactory& factory) {
    // Makes a test of names for one helper. It holds the helper by reference, which is enough
    // because none_of uses it up within the same expression.
    const auto is = [](const CFGDClassHelper& helper) {
        return [&](const char* name) { return K_stricmp_fast(helper.name, name) == 0; };
    };
    if (const CFGDClass* fgdClass = GetKeyClass())
        for (const CFGDClassHelper& helper : fgdClass->m_Helpers)
            if (std::ranges::none_of(std::array{kSuppressed, kList, kEditor, kDeprecated}, is(helper)))
                AddHelper(factory, helper.name.Get(), helper.table);
}

// The class, with the key that it calls the most telling.
bool CModelDocGenericGameData::GetDisplayText(CUtlString* text, int) const {
    *text = m_GameClass;
    const CFGDClass* fgdClass = GetKeyClass();
    if (!fgdClass) return true;
    for (const CFGDVariable* variable : fgdClass->m_Variables) {
        // The first variable with "report" wins and the rest aren't looked at. A class door whose
        // reporting key holds 100 is shown as "door: 100".
        if (!variable->m_Metadata.GetMemberBool("report")) continue;
        CUtlString value;
        GetGameKeyText(variable->m_Name.Get(), &value);
        text->Format("%s: %s", m_GameClass.Get(), value.Get());
        break;
    }
    return true;
}

// --- Bones and places in the keys -----------------------------------------------------------------------

bool CModelDocGenericGameData::RemapReferences(const CModelDocNameRemapTable& table) {
    bool any = CModelDocGameData::RemapReferences(table);
    CToolAttrIterator it;
    // Which keys name a bone depends on the class, so they are found by their editor and not by
    // their name.
    it.SetFilter(TOOLATTR_STRING, EDIT_BONE);
    for (it.Start(*this, GetPath()); it.IsValid(); it.Advance()) {
        CUtlString bone;
        it.GetValueAsText(&bone);
        // With |= the right side runs even when "any" is already true; a short-circuiting || would
        // stop renaming after the first hit.
        if (table.RemapString(bone, nullptr)) any |= it.SetValueFromText(bone.Get());
    }
    return any;
}

namespace {

// The numbers of a key, which may stand there as a text.
struct KeyNumbers {
    // A reference into the table, which Write() changes in place, so the key must not be removed
    // in between. The count may be four at most, the size of the array.
    KeyValues3& value;
    float numbers[4] = {};
    int count;

    KeyNumbers(KeyValues3& value, int count) : value(value), count(count) {
        KeyValues3 parsed;
        // The text is parsed into a value of its own, so the key stays a string and Write() can
        // see that it has to put a text back.
        if (value.IsString()) parsed.SetFloatArrayFromString(count, value.GetString());
        const KeyValues3& source = value.IsString() ? parsed : value;
        // A single number that is stored as a number is no array and is read directly. One from a
        // text was parsed as an array of one and takes the other way.
        if (count == 1 && !value.IsString())
            numbers[0] = source.GetFloat();
        else
            source.GetFloatArray({numbers, size_t(count)});
    }
    void Write() {
        if (value.IsString()) {
            CUtlString text;
            // 1.5, 0 and -2 become "1.5 0 -2". %g keeps six significant digits, so 1234567 turns
            // into 1.23457e+06.
            for (int i = 0; i < count; ++i)
                text += (i ? " " : "") + CUtlString::CreateFormatted("%g", double(numbers[i]));
            value.SetString(text);
        } else if (count == 1) {
            value.SetFloat(numbers[0]);
        } else {
            // The specific type is passed along so that the key stays the kind of array it was.
            value.SetFloatArray({numbers, size_t(count)}, value.GetSpecificType());
        }
    }
};

void ConvertKey(KeyValues3& value, FGDType type, const CScaleAndMirrorSettings& settings,
                const ModelDocPlacement& placement) {
    // Three is also what types without numbers get, such as texts; the test after next sends these
    // back untouched. Floats and vectors of two or four get past it because their count isn't
    // three.
    const int count = type == FGD_FLOAT ? 1 : type == FGD_VECTOR2D ? 2 : type == FGD_VECTOR4D ? 4 : 3;
    const bool isPlace = type == FGD_WORLD_POINT || type == FGD_LOCAL_POINT;
    if (!isPlace && type != FGD_ANGLE && type != FGD_VECTOR && count == 3) return; // it has no place in space
    KeyNumbers key(value, count);
    float* const n = key.numbers;
    if (isPlace) {
        Vector point(n[0], n[1], n[2]);
        placement.Convert(settings, point);
        n[0] = point.x, n[1] = point.y, n[2] = point.z;
    } else if (type == FGD_ANGLE) {
        QAngle angles{n[0], n[1], n[2]};
        placement.Convert(settings, angles);
        n[0] = angles.x, n[1] = angles.y, n[2] = angles.z;
    } else {
        // Sizes and distances are only scaled, with no move, turn or mirroring: "1 2 4" at a scale
        // of 0.5 becomes "0.5 1 2".
        for (int i = 0; i < count; ++i) n[i] *= settings.m_flScale;
    }
    key.Write();
}

} // namespace

bool CModelDocGenericGameData::GetVectorGameKey(const char* key, Vector* value) const {
    CUtlString text;
    float numbers[4]; // a fourth one would make it something else
    // Going through the text makes this work for keys stored as text and as numbers. "1 2" and "1
    // 2 3 4" are both refused, and *value is left alone then.
    if (!GetGameKeyText(key, &text) || ScanFloats(text, numbers) != 3) return false;
    *value = {numbers[0], numbers[1], numbers[2]};
    return true;
}

bool CModelDocGenericGameData::SetVectorGameKey(const char* key, const Vector& value) {
    Vector former;
    if (!GetVectorGameKey(key, &former)) return false;
    // An equal value isn't written, so the node doesn't become modified for nothing; the answer is
    // still true, as the key fits.
    if (value != former)
        SetGameKeyText(
            key, CUtlString::CreateFormatted("%g %g %g", double(value.x), double(value.y), double(value.z)).c_str());
    return true;
}

void CModelDocGenericGameData::ApplyScaleAndMirror(const CScaleAndMirrorSettings& settings) {
    const CFGDClass* fgdClass = GetKeyClass();
    if (!fgdClass) return;
    MarkModified();
    CUtlString bone; // the last one that a key names
    CToolAttrIterator it;
    it.SetFilter(TOOLATTR_STRING, EDIT_BONE);
    for (it.Start(*this, GetPath()); it.IsValid(); it.Advance()) it.GetValueAsText(&bone);
    const ModelDocPlacement onBone = ModelDocPlacement::OfBone(*this, bone.Get());

    for (const CFGDVariable* variable : fgdClass->m_Variables) {
        // Numbers alone don't tell whether they are a place, so a key is converted only if its
        // variable asks for it. When both marks are set, scale_world wins and the bone plays no
        // part.
        const bool inWorld = variable->m_Metadata.GetMemberBool("scale_world");
        KeyValues3* value = m_GameKeys.FindMember(variable->m_Name);
        if (value && (inWorld || variable->m_Metadata.GetMemberBool("scale_bone_relative")))
            ConvertKey(*value, variable->m_Type.type, settings, inWorld ? ModelDocPlacement() : onBone);
    }
}

// --- In the compiled model ------------------------------------------------------------------------------

void CModelDocGenericGameData::WriteModelKeyValues(KeyValues3& keyValues) const {
    const CFGDClass* fgdClass = GetKeyClass();
    // Tested first, so a suppressed class writes nothing even if it names a list. Otherwise a
    // class door with game_data_list(doors) adds an element to "doors" per node, while without it
    // the keys become the member "door", where a later node of that class replaces an earlier one.
    if (FindClassHelper(fgdClass, kSuppressed)) return;
    const CFGDClassHelper* list = FindClassHelper(fgdClass, kList);
    if (list && !list->parameters.empty())
        AppendToArray(keyValues, list->parameters[0].Get()) = m_GameKeys;
    else
        *keyValues.FindOrCreateMember(m_GameClass) = m_GameKeys;
}

// Doesn't ask for the class, so its helpers for suppressing and for lists have no effect on break
// commands.
void CModelDocBreakCommand::WriteModelKeyValues(KeyValues3& keyValues) const {
    KeyValues3& element = AppendToArray(keyValues, "break_command_list");
    element = m_GameKeys;
    // Has to follow the copy, which replaces the whole element. A key of that name in the table is
    // overwritten.
    element.SetMemberString("break_command", m_GameClass);
}
