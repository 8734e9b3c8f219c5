/*
 * Checks that elements survive the way through text. One test writes a model and reads it back
 * into the same data model, counting what is added; the other loads and saves a material as an
 * asset document and compares the text.
 */
#include "copyrename/elementdocument.h"
#include "formatupdaters/datamodeltier.h"
#include "movieobjects/mesh.h"
#include "movieobjects/model.h"
#include "movieobjects_test.h"
#include "standin/testworkspace.h"

class MovieDocumentTest : public MovieObjectsTest {
protected:
    MovieDocumentTest() { InitDataModelTier(); }
};

TEST_F(MovieDocumentTest, DocumentsBringWhatNewElementsWouldOwn) {
    auto* model = Create<CDmeModel>("model");
    auto* mesh = Create<CDmeMesh>("mesh");
    model->m_Shape = mesh;
    mesh->FindOrCreateBaseState("bind")->CreateField(DmeVertexField::Position);
    CUtlBuffer buffer(CUtlBuffer::TEXT_BUFFER);
    ASSERT_TRUE(g_pDataModel->Serialize(buffer, "keyvalues2", "dmx", model->GetHandle()));

    const int before = g_pDataModel->GetElementCount();
    CUtlBuffer text = CUtlBuffer::Reading(buffer.View(), CUtlBuffer::TEXT_BUFFER);
    DmElementHandle_t root;
    // The originals are still alive, so everything read gets new ids and stands beside them.
    g_pDataModel->Unserialize(text, "", "", "z:/read.dmx", DmIdConflictPolicy_t::AllNewIds, &root);
    const auto* read = g_pDataModel->GetElement<CDmeModel>(root);
    ASSERT_TRUE(read);
    // Parts that a new element makes for itself must be replaced by those in the document, not
    // left over as extra elements.
    EXPECT_EQ(g_pDataModel->GetElementCount() - before, 5) << "model, transform, axis system, mesh and state";
    EXPECT_GE(ElementCast<CDmeMesh>(read->m_Shape)->FindBaseState("bind")->FindField(DmeVertexField::Position), 0);
    g_pDataModel->RemoveFileId(g_pDataModel->FindFileId("z:/read.dmx"));
}

// Whoever moves an asset gets the same file with other references, whatever the classes expect.
TEST_F(MovieDocumentTest, AssetsKeepWhatTheClassesDontExpect) {
    const std::string file = R"(<!-- dmx encoding keyvalues2_noids 4 format dmx 22 -->
"DmeMaterial"
{
	"name" "string" "old"
	"mtlName" "int" "3"
}

)";
    const TestWorkspace workspace{{"content/village/old.dmx", file}};
    struct Document : CElementDocument {
        // Changes no references, so saving has no reason to alter the content.
        bool VisitReferences(CReferenceVisitor&) override { return true; }
    } document;
    CUtlString error;
    ASSERT_TRUE(document.Load("c:/content/village/old.dmx", &error)) << error.Get();
    CUtlBuffer content;
    ASSERT_TRUE(document.Save(content, &error)) << error.Get();
    std::string saved(content.View());
    // Line endings may differ; everything else is compared exactly.
    std::erase(saved, '\r');
    EXPECT_EQ(saved, file);
}
