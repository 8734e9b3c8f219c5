/*
 * Checks what is listed for .abc files: material names, the source file, and the log messages for
 * files that are no archives. Two archives come from disk, and MakeArchive builds two more in
 * memory, with face sets beside a material for the whole mesh. Each file is opened through a load
 * context in a test workspace, and FinishLoading has to run before the root handler is asked for
 * its lists.
 */
#include "formats/tests/ogawawriter.h"
#include "list_handler.h"
#include "morv0/files.h"
#include "morv0/logging.h"
#include "moves.h"
#include "standin/testworkspace.h"

#include <gtest/gtest.h>

namespace {

std::string ReadArchive(const char* name) {
    return ReadWholeFile(FromNativePath(std::string("../../../platform/formats/tests/alembic/") + name)).value_or("");
}

// A mesh of three faces, the first ones of which are in these sets. All others have the material "rest".
std::string MakeArchive(const char* schema, const std::vector<std::string>& sets) {
    constexpr uint32_t kInt = 6;
    OgawaWriter archive;
    std::vector<OgawaWriter::Child> children;
    // Set number i holds face i alone: {"oak"} covers face 0 and leaves faces 1 and 2 to "rest".
    for (int face = 0; face < int(sets.size()); ++face) {
        const auto faces = archive.AddCompound(".faceset", {archive.AddNumbers<int32_t>(".faces", kInt, {face})});
        children.push_back({sets[size_t(face)], "AbcGeom_FaceSet_v1", archive.AddObject({faces})});
    }
    const auto geometry =
        archive.AddCompound(".geom",
                            {archive.AddNumbers<int32_t>(".faceCounts", kInt, {3, 3, 3}),
                             archive.AddCompound(".userProperties", {archive.AddText("kmat", "rest")})});
    // Built from the inside out, as each part needs what the writer returned for the parts in it.
    return archive.Finish(archive.AddObject({}, {{"mesh", schema, archive.AddObject({geometry}, children)}}));
}

TEST(Alembic, ArchivesNameMaterialsAndTheirSourceFile) {
    const std::string indexed = ReadArchive("indexed.abc"), faceSets = ReadArchive("facesets.abc");
    const TestWorkspace workspace{
        {"content/village/tree.abc", indexed},
        {"content/village/crate.abc", faceSets},
        {"content/village/sets.abc", MakeArchive("AbcGeom_PolyMesh_v1", {"oak", "iron", "brass"})},
        {"content/village/surface.abc", MakeArchive("AbcGeom_SubD_v1", {"oak"})}};
    // A name is followed by a space, the last one too. In sets.abc all three faces are in sets, so
    // "rest" must not appear; in surface.abc two faces are left for it.
    static constexpr struct {
        const char *file, *materials, *sources;
    } kCases[] = {
        {"tree.abc", "materials/tree/bark.kmat materials/tree/leaf.kmat ", "c:/art/source/tree.ma "},
        {"crate.abc", "materials/crate/wood.kmat materials/crate/iron.kmat materials/error.kmat ", ""},
        {"sets.abc", "oak.kmat iron.kmat brass.kmat ", ""},
        {"surface.abc", "oak.kmat rest.kmat ", ""},
    };
    for (const auto& [file, materials, sources] : kCases) {
        CCopyRename_LoadContext context(file);
        FinishLoading(context);
        std::string names;
        for (const SceneMaterial_t& material : *context.GetRootHandler()->GetMaterialList())
            names += material.name + ' ';
        EXPECT_EQ(names, materials);
        EXPECT_EQ(Names(context.GetRootHandler()->GetDirectAdditionalFiles()), sources);
    }
}

TEST(Alembic, FilesThatAreNoArchivesAreNamedInTheLog) {
    struct Listener : ILoggingListener {
        void Log(const LoggingContext_t&, const char* message) override { text += message; }
        std::string text;
    } log;
    const TestWorkspace workspace{{"content/village/text.abc", "text"},
                                  {"content/village/old.abc", "\x89HDF\r\n\x1a\n"}};
    // The listener is a local object, so the state that knows it has to be popped before the test
    // returns.
    LoggingSystem_PushLoggingState();
    LoggingSystem_RegisterLoggingListener(&log);
    for (const char* file : {"text.abc", "old.abc"}) {
        CCopyRename_LoadContext context(file);
        FinishLoading(context);
        EXPECT_TRUE(context.GetRootHandler()->GetMaterialList()->empty());
    }
    LoggingSystem_PopLoggingState();
    EXPECT_EQ(log.text,
              "Couldn't open or invalid Alembic archive :: c:/content/village/text.abc\n"
              "Alembic Ogawa support only, unsupported Alembic archive type :: 0:: c:/content/village/old.abc\n");
}

} // namespace
