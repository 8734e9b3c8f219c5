/*
 * Checks how configuration nodes become lists of elements, and what they report when they are set
 * up wrongly. The tests build small node trees in the fixture's document, pass them to Validate or
 * to the build context, and compare the element kinds and error texts as strings. Document, error
 * list and context are shared within a test, so errors add up unless the test clears them, and a
 * configuration that has been built stays cached in the context.
 */
#include "modeldoc/gamedata/configurations.h"
#include "modeldoc/tests/testcompile.h"
#include "schemalib/serialize.h"

#include <gmock/gmock.h>

namespace {

class ModelConfigurations : public ModelDocTest {
protected:
    CModelDoc m_Document;
    CModelDocErrorList m_Errors;
    // Reports into m_Errors and therefore has to be declared after it, as members are constructed
    // in the order of declaration.
    ModelConfigBuildContext m_Context{m_Errors};

    template <class Node = CModelDocBaseConfigNode>
    Node& Add(const char* type, const char* name = "", CModelDocNode* parent = nullptr) {
        // The registered type name decides which class is made. A cast to a reference throws if
        // Node doesn't fit, so a wrong pairing fails at once.
        return dynamic_cast<Node&>(*m_Document.CreateNode(type, name, parent));
    }
    // "SetBodygroup Command" for what a configuration does, in order.
    std::string Build(const CModelDocBaseConfigNode& node) {
        const CModelConfig* config = m_Context.Build(node);
        // Keeps a configuration that wasn't built apart from one that was built without elements,
        // which gives an empty string.
        if (!config) return "nothing";
        std::string kinds;
        // Cuts off the common class prefix by its length alone, so the elements' class names have
        // to begin with it.
        for (const auto& element : config->m_Elements)
            kinds += (kinds.empty() ? "" : " ") +
                     std::string(element->GetClassInfo().Name()).substr(strlen("CModelConfigElement_"));
        return kinds;
    }
    std::string Errors() const {
        std::string text;
        // Takes in errors but no warnings. Each text ends in a line break, the last one too.
        for (const ModelDocErrorEntry_t& error : m_Errors.m_Errors) text += error.m_Text + "\n";
        return text;
    }
};

TEST_F(ModelConfigurations, ActOnAttachedModelsByElementsOfTheirOwn) {
    auto& config = Add("DynamicConfig", "torn");
    auto& part = Add("ConfigSetBodygroupOnAttachedModels", "", &config);
    Add("ConfigSetMaterialGroupOnAttachedModels", "", &config);
    EXPECT_EQ(Build(config), "SetBodygroupOnAttachedModels SetMaterialGroupOnAttachedModels");
    // The localisation key holds the name of this node type, so its text can differ from that of
    // the plain body group node.
    EXPECT_STREQ(part.FindAttribute("choice")->GetLocKey(), "modeldocattr.ConfigSetBodygroupOnAttachedModels.choice");
}

TEST_F(ModelConfigurations, ListWhatIsInTheirGroupsFoldersAndReferences) {
    auto& config = Add("DynamicConfig", "torn");
    CModelDocNode* folder = m_Document.CreateNode("Folder", "", &config);
    Add("ConfigSetBodygroup", "", folder);
    // Disabled, so it must not show up between the elements of the folder and those of the
    // reference.
    Add("ConfigCommand", "", folder).SetDisabled(true);
    auto& reference = Add<CModelDocConfigReference>("ConfigReference", "", &config);
    Add("ConfigSetRenderColor", "", &config);
    auto& blue = Add("DynamicConfig", "blue");
    Add("ConfigSetMaterialGroup", "", &blue);
    // Differs in case from the target "blue": names are matched without regard to case. The
    // reference is replaced by the target's elements at its own place, which puts SetMaterialGroup
    // before SetRenderColor.
    reference.Set(&CModelDocConfigReference::m_ConfigReference, "Blue");
    EXPECT_EQ(Build(config), "SetBodygroup SetMaterialGroup SetRenderColor");
    // Compares pointers, not contents: the second call has to return the configuration made by the
    // first.
    EXPECT_EQ(m_Context.Build(config), m_Context.Build(config)) << "built once";
    CUtlString text;
    EXPECT_TRUE(reference.GetDisplayText(&text, 0));
    // Shows the name as it was typed, not as the target spells it.
    EXPECT_EQ(text, "-> Blue");
}

TEST_F(ModelConfigurations, TurnChoicesIntoConfigurations) {
    auto& config = Add("DynamicConfig", "all");
    auto& pick = Add("ConfigUserPick", "Skins", &config);
    Add("ConfigGroup", "red", &pick);
    Add("ConfigGroup", "", &pick);
    // A reference as a choice goes by its target; its own name, "unused", appears nowhere in the
    // result.
    auto& reference = Add<CModelDocConfigReference>("ConfigReference", "unused", &pick);
    reference.Set(&CModelDocConfigReference::m_ConfigReference, "hidden");
    Add("EditorDynamicConfig", "hidden");
    // Has to stop the test on a mismatch, because the code below takes the first element for a
    // user pick by an unchecked cast.
    ASSERT_EQ(Build(config), "UserPick");
    const auto& record =
        static_cast<const CModelConfigElement_UserPick&>(*m_Context.m_ByNode.at(&config)->m_Elements[0]);
    // The unnamed group is the second choice but gets number 0, so the number isn't its place in
    // the pick. The reference to the editor-only configuration keeps its place with an empty name
    // and causes the error below.
    EXPECT_EQ(record.m_Choices, (CUtlVector<CUtlString>{"red", "@unnamed_0", ""}));
    EXPECT_EQ(Errors(), "Runtime is referencing editor-only config 'hidden'\n");
    // "all" and the two groups; the editor-only one isn't built.
    EXPECT_EQ(m_Context.m_Configs.size(), 3u);
}

TEST_F(ModelConfigurations, OfferThemselvesInPicks) {
    auto& config = Add("DynamicConfig", "all");
    auto& pick = Add("ConfigRandomPick", "", &config);
    const auto refer = [&](const char* target, CModelDocNode* parent) {
        Add<CModelDocConfigReference>("ConfigReference", "", parent)
            .Set(&CModelDocConfigReference::m_ConfigReference, target);
    };
    refer("all", &pick);
    // "same" is created on the next line, which works because references are resolved by name only
    // when validated or built.
    refer("same", &pick);
    refer("all", &Add("DynamicConfig", "same"));
    config.Validate(m_Errors, 0);
    // The loops from "all" back to "all" and through "same" are fine here because they pass
    // through a pick, which offers configurations as choices instead of taking in their elements.
    // A direct reference to itself is an error, as the next test shows.
    EXPECT_EQ(Build(config), "RandomPick");
    EXPECT_EQ(Errors(), "");
}

TEST_F(ModelConfigurations, ReportWhatIsWrong) {
    auto& config = Add("DynamicConfig", "a");
    auto& reference = Add<CModelDocConfigReference>("ConfigReference", "", &config);
    const auto validate = [&] {
        // Starts each check with an empty list, so that the result holds this round's errors
        // alone.
        m_Errors = {};
        config.Validate(m_Errors, 0);
        return Errors();
    };
    EXPECT_EQ(validate(), "Bad config reference ''\n");
    reference.Set(&CModelDocConfigReference::m_ConfigReference, "a");
    EXPECT_EQ(validate(), "Config reference 'a' leads back to itself\n");
    // Built despite the loop, just without elements: the text is empty rather than "nothing".
    EXPECT_EQ(Build(config), "");
    // Removed so that its error doesn't mix with those of the nodes added next.
    m_Document.DeleteNode(&reference);
    Add("ConfigRandomPick", "", &config);
    // A random pick may go unnamed, a user pick may not.
    EXPECT_EQ(validate(), "");
    auto& pick = Add("ConfigUserPick", "", &config);
    EXPECT_EQ(validate(), "User-picks require a name\n");
    m_Document.DeleteNode(&pick);
    auto& model = Add<CModelDocConfigElement_AttachedModel>("ConfigAttachedModel", "", &config);
    model.Set(&CModelDocConfigElement_AttachedModel::m_bUserSpecifiedColor, true);
    EXPECT_EQ(validate(), "User-specified color/materialgroup requires a node name\n");
}

TEST_F(ModelConfigurations, EndEvenIfEachRefersTwiceToTheNext) {
    std::vector<CModelDocBaseConfigNode*> configs;
    for (int i = 0; i <= 40; ++i) configs.push_back(&Add("DynamicConfig", std::to_string(i).c_str()));
    // References 0 and 1 lead from configuration 0 to 1, and 78 and 79 from 39 to 40. Each step
    // doubles the ways, so the single command at the end would be listed 2^40 times, about 1.1
    // trillion, if everything were written out.
    for (int i = 0; i < 80; ++i)
        Add<CModelDocConfigReference>("ConfigReference", "", configs[i / 2])
            .Set(&CModelDocConfigReference::m_ConfigReference, std::to_string(i / 2 + 1).c_str());
    Add("ConfigCommand", "", configs[40]);
    // There is no loop, so validation finds nothing wrong, and it must get there without walking
    // every way.
    configs[0]->Validate(m_Errors, 0);
    EXPECT_EQ(Errors(), "");
    Build(*configs[0]);
    // Building has to give up with an error about a reference instead of filling the memory.
    EXPECT_THAT(Errors(), testing::StartsWith("Config reference '"));
}

TEST_F(ModelConfigurations, AttachModelsAsTheirTypeSays) {
    using enum ModelConfigAttachmentType_t;
    struct Case {
        ModelDocAttachmentType_t type;
        bool useOffset;
        ModelConfigAttachmentType_t expected;
        bool hasOffset, hasMorphs;
    };
    // The switch for the additional offset counts only for "attach". At the root the offset is
    // taken even when the switch is off, and a bone merge drops it even when it is on.
    for (const Case& c :
         {Case{ModelDocAttachmentType_t::root, false, MODEL_CONFIG_ATTACHMENT_ROOT_RELATIVE, true, false},
          Case{ModelDocAttachmentType_t::attach, false, MODEL_CONFIG_ATTACHMENT_BONE_OR_ATTACHMENT, false, false},
          Case{ModelDocAttachmentType_t::attach, true, MODEL_CONFIG_ATTACHMENT_BONE_OR_ATTACHMENT, true, false},
          Case{ModelDocAttachmentType_t::bonemergeflex, true, MODEL_CONFIG_ATTACHMENT_BONEMERGE, false, true}}) {
        CModelDoc document;
        auto& node =
            *document.Create<CModelDocConfigElement_AttachedModel>("hat", document.CreateNode("DynamicConfig"));
        node.m_AttachmentType = c.type;
        node.m_bUseAdditionalOffset = c.useOffset;
        node.m_vRelativeOrigin = {1, 2, 3};
        document.CreateNode("ConfigSetMaterialGroup", "", &node);
        CModelDocBaseConfigNode::Elements elements;
        // Called on the node itself, so the elements land in the local list and not in a
        // configuration kept by the context.
        node.AddConfigElements(m_Context, elements);
        const auto& record = static_cast<const CModelConfigElement_AttachedModel&>(*elements[0]);
        EXPECT_EQ(record.m_AttachmentType, c.expected);
        EXPECT_EQ(record.m_vOffset, c.hasOffset ? Vector(1, 2, 3) : Vector());
        EXPECT_EQ(record.m_bBoneMergeFlex, c.hasMorphs);
        // The material group below the node goes into the model's own record, where it applies to
        // the attached model.
        EXPECT_EQ(record.m_NestedElements.size(), 1u);
    }
}

TEST_F(ModelConfigurations, ReadTheArgumentsOfCommandsAndTheTextOfGradients) {
    auto& command = Add<CModelDocConfigElement_Command>("ConfigCommand", "", &Add("DynamicConfig", "a"));
    // Makes a new element for each text and moves the arguments out of it, since the list that
    // owns the element ends with the call.
    const auto build = [&](const char* arguments) {
        command.Set(&CModelDocConfigElement_Command::m_Args, arguments);
        CModelDocBaseConfigNode::Elements elements;
        command.AddConfigElements(m_Context, elements);
        return std::move(static_cast<CModelConfigElement_Command&>(*elements[0]).m_Args);
    };
    EXPECT_TRUE(build("").IsNull());
    EXPECT_EQ(build("{ a = 1 }").GetMemberInt("a"), 1);
    // Checked before the broken text, as errors add up: neither empty nor valid arguments may
    // report anything.
    EXPECT_EQ(Errors(), "");
    // Broken text gives the same null arguments as empty text; only the error tells them apart.
    EXPECT_TRUE(build("{ a = ").IsNull());
    EXPECT_TRUE(Errors().starts_with("Invalid KV3 syntax for args: ")) << Errors();

    auto& random = Add<CModelDocConfigElement_RandomColor>("ConfigRandomColor", "", command.GetParent());
    random.m_Gradient.m_Stops = {ColorGradientStop_t{0.25f, {1, 2, 3, 255}}};
    // A copy to compare with, as the gradient itself is cleared and read back.
    const CColorGradient gradient = random.m_Gradient;
    const CUtlString text = random.GetGradientText();
    random.SetGradientText("");
    EXPECT_TRUE(random.m_Gradient.m_Stops.empty());
    random.SetGradientText(text);
    EXPECT_EQ(random.m_Gradient, gradient);
    // Text that can't be read leaves the gradient alone, while empty text clears it.
    random.SetGradientText("no gradient");
    EXPECT_EQ(random.m_Gradient, gradient);
}

} // namespace
