/*
 * Reads and changes nodes through their attributes, the way an editor does, and checks what
 * arrives in the members and in the document. Text and SetText go through FindAttribute and the
 * node's path, because an attribute describes a member and the path says whose member it is.
 * Several tests watch the document's modified flag, which has to be cleared after the preparation
 * so that it tells about the tested change alone. Others load older or sloppy text and check how
 * it is converted.
 */
#include "modeldoc/bone.h"
#include "modeldoc/lists.h"
#include "modeldoc/materialremap.h"
#include "modeldoc/nameremap.h"
#include "modeldoc/testnode.h"
#include "morv0/kv3text.h"
#include "schemalib/values.h"
#include "testdocument.h"
#include "toolattr/walk.h"

namespace {

class ModelNodeAttributes : public ModelDocTest {
protected:
    // The name has to belong to an attribute that has a value, since neither pointer is checked.
    static std::string Text(CModelDocNode& node, const char* name) {
        CUtlString text;
        node.FindAttribute(name)->AsValue()->GetValueAsString(node.GetPath(), &text);
        return text;
    }
    // Success here doesn't mean that the value was taken: refused text is expected to return true
    // as well, so a test for refusal has to look at the document.
    static void SetText(CModelDocNode& node, const char* name, const char* text) {
        EXPECT_TRUE(node.FindAttribute(name)->AsValue()->SetValueFromString(node.GetPath(), text));
    }
    CModelDoc m_Document;
};

TEST_F(ModelNodeAttributes, ShowAndChangeDeclaredMembers) {
    CModelDocBone* bone = m_Document.Create<CModelDocBone>("b");
    std::string names;
    for (IBaseToolAttr* attribute : bone->GetStaticAttributes()) names += attribute->GetName() + std::string(" ");
    // What a bone inherits comes before its own do_not_discard. The keys below name the class that
    // declares the member, which is Transform for origin.
    EXPECT_EQ(names, "node_name disabled origin angles do_not_discard ");
    EXPECT_STREQ(bone->FindAttribute("do_not_discard")->GetLocKey(), "modeldocattr.Bone.do_not_discard");
    EXPECT_STREQ(bone->FindAttribute("origin")->GetLocKey(), "modeldocattr.Transform.origin");
    EXPECT_TRUE(bone->FindAttribute("disabled")->IsHidden(bone->GetPath()));

    // Both edits below fall into this group, so the single Undo at the end brings back the origin
    // and the name together.
    m_Document.BeginUndoGroup("Edit");
    // Drops what creating the bone may have left, so that the flags checked below come from the
    // two edits.
    m_Document.GetPendingChanges().clear();
    SetText(*bone, "origin", "1 2 3");
    SetText(*bone, "node_name", "c");
    // The edits are gathered in one entry for the bone, with their flags joined.
    EXPECT_EQ(m_Document.GetPendingChanges()[bone],
              uint32_t(MODELDOC_CONTENT | MODELDOC_TRANSFORM | MODELDOC_BONE_NAME));
    EXPECT_EQ(m_Document.FindNodeByName(NAMES_BONE, "c"), bone);
    bone->LockOrigin();
    EXPECT_FALSE(bone->FindAttribute("origin")->IsWritable(bone->GetPath()));
    // Even with no snapshot to compare with, the edited origin counts as different and the
    // untouched angles as equal.
    EXPECT_FALSE(bone->FindAttribute("origin")->MatchesSnapshot(bone->GetPath(), nullptr));
    EXPECT_TRUE(bone->FindAttribute("angles")->MatchesSnapshot(bone->GetPath(), nullptr));
    EXPECT_TRUE(m_Document.Undo());
    EXPECT_EQ(Text(*bone, "origin"), "0 0 0");
    EXPECT_STREQ(bone->GetName(), "b");
}

TEST_F(ModelNodeAttributes, ChangeNothingWhenTheValueIsThere) {
    // Copies a value onto itself, then saves it and loads it back. Both contexts work on the same
    // table, so the load finds exactly what the save wrote. None of this is a change, and the
    // caller checks that the document agrees.
    const auto copyAndReload = [](IBaseToolAttr& attribute, const ToolAttrPath& path) {
        attribute.CopyValue(path, path);
        KeyValues3 table(KV3BasicType::Table);
        CKV3TransferSaveContext save;
        CKV3TransferLoadContext load;
        save.PushObject(&table);
        load.PushObject(&table);
        IToolAttr_SaveLoad* facet = attribute.AsSaveLoad();
        // Attributes that aren't saved have had their copy tested and are done.
        if (!facet || !facet->IsSaveEnabled()) return;
        facet->Save(path, save);
        facet->Load(path, load);
    };
    const ClassList noClasses{};
    for (const ModelDocNodeTypeInfo_t* type : GetModelDocNodeTypes()) {
        if (type->kind == MODELDOC_ABSTRACT) continue;
        SCOPED_TRACE(type->name);
        CModelDoc document;
        // A new document has its singletons already and refuses a second one, so these are looked
        // up and other types are created.
        CModelDocNode* node = type->kind == MODELDOC_SINGLETON ? document.FindSingletonNode(type->GetClassID())
                                                               : document.CreateNode(type->GetClassID(), "tested");
        ASSERT_TRUE(node);
        // The first round tests the node as created, the second after ObjectChanger has worked on
        // it. With defaults alone, a load that wrongly falls back to the default would go
        // unnoticed.
        for (bool isNew : {true, false}) {
            const ObjectRef object(*node);
            if (!isNew) ObjectChanger(noClasses).ChangeObject(object.object, *object.info);
            // Creating or changing the node may have set the flag, which would make the first
            // check fail.
            document.ClearModified();
            for (IBaseToolAttr* attribute : node->GetStaticAttributes()) {
                copyAndReload(*attribute, node->GetPath());
                EXPECT_FALSE(document.IsModified()) << attribute->GetName();
                document.ClearModified();
            }
            // The second walk writes back each value as text, so a type whose text doesn't lead to
            // the same value again shows up here, for example through lost digits.
            CToolAttrIterator it;
            for (it.Start(*node, node->GetPath()); it.IsValid(); it.Advance()) {
                CUtlString text;
                it.GetValueAsText(&text);
                it.SetValueFromText(text.Get());
                it.GetCurrent()->IsHiddenInBasicView(it.GetPath());
                EXPECT_FALSE(document.IsModified()) << it.GetCurrent()->GetName() << " = " << text;
                document.ClearModified();
            }
        }
    }
}

TEST_F(ModelNodeAttributes, ChangeNothingWhenTheValueIsRefused) {
    // The first row fixes the tuple's type and the rest follow it. Each text fails for its own
    // reason: "arm.L" has a dot, "nan" is no usable number, and 1e999 is beyond the range of a
    // double, which ends near 1.8e308. One bad part is enough to refuse a whole vector.
    for (const auto& [type, name, refused] : {std::tuple("Bone", "node_name", "arm.L"),
                                              {"IKJointConstraint_Hinge", "max_degrees", "nan"},
                                              {"Bone", "origin", "1 nan 0"},
                                              {"Bone", "angles", "0 1e999 0"},
                                              {"ConfigRandomColor", "gradient", "red"},
                                              {"AnimConstraintPoseSpaceBone", "rbf_type", "7"}}) {
        CModelDocNode* node = m_Document.CreateNode(type);
        ASSERT_TRUE(node) << type;
        m_Document.ClearModified();
        SetText(*node, name, refused);
        EXPECT_FALSE(m_Document.IsModified()) << name;
    }
}

TEST_F(ModelNodeAttributes, ReachElementsAndStructures) {
    CModelDocTestNode* node = m_Document.Create<CModelDocTestNode>("t");
    const ToolAttrPath path = node->GetPath();
    IToolAttr_Array& array = *node->FindAttribute("StructArray")->AsArray();
    // A new element begins with the defaults of its fields, hence the 7 below, and not with the 0
    // that loading gives to a missing member.
    IBaseToolAttr* element = array.InsertElement(path, 0);
    EXPECT_EQ(node->m_StructArray[0].m_Int, 7);
    // Inserting was a change too. Without this, the check at the end would pass even if the edit
    // inside the element told nobody.
    m_Document.ClearModified();
    // The attributes of a structure need a path that leads into this very element; the node's own
    // path would point to the wrong object.
    ToolAttrPath members;
    element->AsTable()->GetMemberPath(path, &members);
    CUtlVector<IBaseToolAttr*> attributes;
    element->AsTable()->GetAttributes(members, attributes);
    ASSERT_EQ(attributes.Count(), 8);
    // Looks for the key "str", not for the C++ name m_Str.
    FindToolAttribute(attributes, "str", false)->AsValue()->SetValueFromString(members, "x");
    EXPECT_EQ(node->m_StructArray[0].m_Str, "x");
    EXPECT_TRUE(m_Document.IsModified()) << "the node is told";

    // Choices of an enum have the value's name as their text value, those of an int its number, so
    // "HullPerMesh" stands beside "1".
    for (const auto& [name, expected] :
         {std::pair("EnumArray", "SingleHull=Single Hull HullPerMesh=Hull Per Mesh HullPerElement=Hull Per Element "),
          {"IntChoiceArray", "0=zero 1=one "}}) {
        CUtlVector<ToolAttrStringChoice_t> choices;
        EXPECT_TRUE(node->FindAttribute(name)->AsArray()->GetElementStringChoices(nullptr, path, choices));
        std::string text;
        for (const ToolAttrStringChoice_t& choice : choices) text += choice.value + "=" + choice.text + " ";
        EXPECT_EQ(text, expected);
    }
}

TEST_F(ModelNodeAttributes, ReadWhatOtherVersionsWrote) {
    CUtlString error;
    // The array mixes a name in other letter case, an unknown name and a bare number. They become
    // HullPerMesh, the first value SingleHull, and 7, which is kept although no row has it. An
    // unknown entry takes its place in the array, so the count stays 3.
    EXPECT_TRUE(m_Document.LoadFromText(ModelText(R"({ _class = "TestNode" EnumArray = [ "hullpermesh", "cube", 7 ]
        EmbeddedStruct = { m_Str = 5 } }, { _class = "BoneMarkupList" bone_cull_type = "leaf only" })"),
                                        &error))
        << error;
    auto* node = dynamic_cast<CModelDocTestNode*>(m_Document.GetRootNode()->GetChild(0));
    ASSERT_TRUE(node);
    ASSERT_EQ(node->m_EnumArray.Count(), 3);
    EXPECT_EQ(node->m_EnumArray[0], ModelDocTestEnum_t::HullPerMesh);
    EXPECT_EQ(node->m_EnumArray[1], ModelDocTestEnum_t::SingleHull);
    EXPECT_EQ(int(node->m_EnumArray[2]), 7);
    EXPECT_EQ(node->m_EmbeddedStruct.m_Int, 0) << "missing in a structure that is there";
    EXPECT_EQ(node->m_EmbeddedStruct.m_Str, "5");
    // Not among the members that the structure loads, so it keeps its default where m_Int became
    // 0.
    EXPECT_EQ(node->m_EmbeddedStruct.m_NoMemberIntA, 5);
    EXPECT_EQ(dynamic_cast<CModelDocBoneMarkupList*>(m_Document.FindSingletonNode("BoneMarkupList"))->m_eBoneCullType,
              BoneCull_t::LeafOnly);
}

TEST_F(ModelNodeAttributes, IncludeWhatUsersAdd) {
    CModelDocNode* node = m_Document.CreateNode("Folder", "f");
    m_Document.BeginUndoGroup("Add");
    // The attribute's name gets a "$" in front, while HasDynamicAttribute takes the name without
    // it.
    EXPECT_STREQ(node->AddDynamicAttribute("weight", TOOLATTR_INT)->GetName(), "$weight");
    SetText(*node, "$weight", "12");
    EXPECT_EQ(Text(*node, "$weight"), "12");
    // Adding the same name with another type replaces the attribute and carries the value over:
    // the int 12 becomes the text "12", then a float. A tag has no value, so its text is empty.
    for (const auto& [type, text] : {std::pair(TOOLATTR_STRING, "12"), {TOOLATTR_FLOAT, "12"}, {TOOLATTR_TAG, ""}}) {
        IBaseToolAttr* attribute = node->AddDynamicAttribute("weight", type);
        EXPECT_EQ(node->FindAttribute("$weight"), attribute);
        EXPECT_EQ(Text(*node, "$weight"), text);
    }
    // Null means here that there is no attribute to edit, not that nothing was added: the node has
    // "odd" afterwards.
    EXPECT_EQ(node->AddDynamicAttribute("odd", TOOLATTR_VECTOR), nullptr);
    // Members that the class declares can't be removed this way.
    EXPECT_FALSE(node->RemoveDynamicAttribute(node->FindAttribute("disabled")));
    EXPECT_TRUE(node->RemoveDynamicAttribute(node->FindAttribute("$weight")));
    EXPECT_FALSE(node->HasDynamicAttribute("weight"));
    EXPECT_TRUE(node->HasDynamicAttribute("odd"));
    m_Document.Undo();
    EXPECT_FALSE(node->HasDynamicAttribute("odd"));
}

TEST_F(ModelNodeAttributes, FollowRenamedBones) {
    auto* list = dynamic_cast<CModelDocAnimationList*>(m_Document.FindSingletonNode("AnimationList"));
    list->m_sDefaultRootBoneName = "Pelvis";
    CModelDocNameRemapTable table;
    // Letter case doesn't count in the table, so "pelvis" is the same entry as "PELVIS", and the
    // first insertion wins. The list's "Pelvis" matches it too.
    EXPECT_TRUE(table.Insert("PELVIS", "hip_C"));
    EXPECT_FALSE(table.Insert("pelvis", "other"));
    m_Document.ClearModified();
    // A list without a matching name returns false and must leave the document unmodified.
    EXPECT_FALSE(m_Document.FindSingletonNode("BoneMarkupList")->RemapReferences(table));
    EXPECT_FALSE(m_Document.IsModified());
    EXPECT_TRUE(list->RemapReferences(table));
    EXPECT_EQ(list->m_sDefaultRootBoneName, "hip_C");
    EXPECT_TRUE(m_Document.IsModified());
}

TEST_F(ModelNodeAttributes, HoldReplacedMaterials) {
    KeyValues3 stored;
    CUtlString error;
    ASSERT_TRUE(
        LoadKV3Text_NoHeader(&stored, &error, R"([ { from = "Materials\\Wood.tga" to = "materials/oak" }, { } ])"));
    CUtlVector<MaterialRemap_t> remaps;
    CKV3TransferLoadContext load;
    // Loading brings paths into one form: small letters, forward slashes and the extension .kmat,
    // which replaces .tga or is added where there is none. The second entry has no paths and must
    // stay empty instead of turning into a bare extension.
    LoadValue(TypeOf<CUtlVector<MaterialRemap_t>>::type, &remaps, stored, load);
    ASSERT_EQ(remaps.Count(), 2);
    EXPECT_STREQ(remaps[0].m_From.Get(), "materials/wood.kmat");
    EXPECT_STREQ(remaps[0].m_To.Get(), "materials/oak.kmat");
    EXPECT_TRUE(remaps[1].m_To.IsEmpty());
}

} // namespace
