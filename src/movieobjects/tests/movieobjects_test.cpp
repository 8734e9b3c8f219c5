/*
 * Sets up and tears down the fixture that the other tests build on, and checks how elements of the
 * registered classes are created. The constructor registers two class lists and then gets the file
 * id that new elements are put into. The destructor drops that file and counts what is left in the
 * data model, so an element that outlives its test fails that very test. The two comparison
 * helpers give the other tests a tolerance for computed positions and rotations.
 */
#include "movieobjects_test.h"

#include "curvelog/log.h"
#include "movieobjects/filmclip.h"
#include "movieobjects/model.h"
#include "movieobjects/movieobjects.h"
#include "movieobjects/operator.h"
#include "movieobjects/sources.h"
#include "schemalib/class_list.h"

MovieObjectsTest::MovieObjectsTest() {
    g_pDataModel->AddElementClasses(g_MovieObjectClasses);
    g_pDataModel->AddElementClasses(g_CurveLogClasses);
    m_File = g_pDataModel->FindOrCreateFileId("z:/movie.dmx");
}

MovieObjectsTest::~MovieObjectsTest() {
    // The file goes first and ResolveChanges() follows, so that the count below is taken after the
    // removal has been worked through.
    g_pDataModel->RemoveFileId(m_File);
    ResolveChanges();
    EXPECT_EQ(g_pDataModel->GetElementCount(), 0) << "elements that nobody can reach";
}

// Compares the length of the difference, not each component. A result with a NaN fails as well,
// because comparing NaN with the tolerance is false.
void ExpectNear(const Vector& actual, const Vector& expected, float tolerance) {
    EXPECT_LT((actual - expected).Length(), tolerance) << actual.x << " " << actual.y << " " << actual.z << ", not "
                                                       << expected.x << " " << expected.y << " " << expected.z;
}

// A quaternion and its negative are the same rotation, hence the absolute value. For unit
// quaternions, which both must be, the dot product is the cosine of half the angle between them,
// so a tolerance of 1e-4 lets about 1.6 degrees pass.
void ExpectSameRotation(const Quaternion& actual, const Quaternion& expected, float tolerance) {
    const float dot = actual.x * expected.x + actual.y * expected.y + actual.z * expected.z + actual.w * expected.w;
    EXPECT_GT(std::abs(dot), 1 - tolerance)
        << actual.x << " " << actual.y << " " << actual.z << " " << actual.w << ", not " << expected.x << " "
        << expected.y << " " << expected.z << " " << expected.w;
}

// Documents hold these names, and a typing error in one would lose its elements.
TEST_F(MovieObjectsTest, EveryClassIsMadeByItsName) {
    for (const ClassListRow& row : g_MovieObjectClasses.classes) {
        const std::string name = row.Get()->Name();
        // A row holds either the element name itself or that name with a "C" in front, and
        // elements are created by the element name.
        EXPECT_TRUE(name == row.name || "C" + name == row.name) << name;
        const DmElementHandle_t element = g_pDataModel->CreateElement(name, "", m_File);
        if (name == "DmeOperator")
            EXPECT_FALSE(element) << "abstract";
        else
            EXPECT_EQ(g_pDataModel->GetElement(element)->GetTypeString(), name);
    }
    EXPECT_TRUE(g_pDataModel->HasElementFactory("CDmePolygonMesh"));
    EXPECT_FALSE(g_pDataModel->HasElementFactory("DmePolygonMesh"));
}

TEST_F(MovieObjectsTest, NewElementsOwnWhatBelongsToThem) {
    const auto* model = Create<CDmeModel>();
    EXPECT_EQ(model->m_AxisSystem->GetFileId(), m_File);
    EXPECT_EQ(model->m_Transform->GetDag(), model);
    // A depth of 1 means that the model's class derives directly from DmeDag.
    EXPECT_EQ(model->GetInheritanceDepth(g_pDataModel->GetSymbol("DmeDag")), 1);
    EXPECT_EQ(Create<CDmeClip>()->m_TimeFrame->m_flScale, 1);
}

TEST_F(MovieObjectsTest, DefaultsFollowTheClass) {
    EXPECT_EQ(Create<CDmeSourceMayaAnimationFile>()->m_nExportType, EXPORT_ANIMATION);
    EXPECT_EQ(Create<CDmeSourceMayaModelFile>()->m_nExportType, EXPORT_MODEL);
    EXPECT_EQ(CDmeAxisSystem::GetPredefinedAxisSystem(1)->forwardParity, -2);
    // An index outside the table gives null instead of an entry.
    for (const int outside : {-1, 6}) EXPECT_FALSE(CDmeAxisSystem::GetPredefinedAxisSystem(outside));
}
