/*
 * Checks when a model counts as needing compatibility: it has a graph name, and the host doesn't
 * report animgraph_attribute for its archetype. The checks build on each other, as each changes
 * one condition of the same root.
 */
#include "iface/globals.h"
#include "iface/modeldocutils.h"
#include "modeldoc/animgraphcompatibility.h"
#include "modeldoc/lists.h"
#include "testdocument.h"

namespace {

class AnimGraphCompatibility : public ModelDocTest {
protected:
    CModelDoc m_Document;
};

TEST_F(AnimGraphCompatibility, KnowModelsThatAGraphAnimates) {
    struct : IModelDocUtils {
        bool GetArchetypeAttribute(const char* archetype, const char* attribute) override {
            return archetype == std::string_view("old") && attribute == std::string_view("animgraph_attribute");
        }
        IModelDocMeshFileLoader* GetMeshFileLoader() override { return nullptr; }
    } host;
    auto* root = static_cast<CModelDocRoot*>(m_Document.GetRootNode());
    EXPECT_FALSE(RequiresAnimGraphCompatibility(root));
    root->SetAnimGraphName("graphs/crate.kanmgrph");
    EXPECT_TRUE(RequiresAnimGraphCompatibility(root)) << "the host has nothing to say";
    g_pModelDocUtils = &host;
    EXPECT_TRUE(RequiresAnimGraphCompatibility(root));
    root->Set(&CModelDocRoot::m_ModelArchetype, "old");
    EXPECT_FALSE(RequiresAnimGraphCompatibility(root));
    // The host lives on this function's stack, so the global pointer has to be cleared before the
    // test ends and leaves it dangling.
    g_pModelDocUtils = nullptr;
    EXPECT_FALSE(RequiresAnimGraphCompatibility(nullptr));
}

} // namespace
