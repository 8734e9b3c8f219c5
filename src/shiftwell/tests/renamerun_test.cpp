// Moves real files of a small workspace.

#include "shiftwell/rename/renamerun.h"

#include "animgraphdoclib/graphfile.h"
#include "copyrename/assetscache.h"
#include "datamodel/element.h"
#include "formatupdaters/datamodeltier.h"
#include "iface/globals.h"
#include "iface/resourcecompiler.h"
#include "lost_perforce.h"
#include "modeldoc/modeldoc.h"
#include "modeldoc/nodetype.h"
#include "morv0/files.h"
#include "shiftwell/runs/batch.h"
#include "shiftwell/runs/destination.h"
#include "shiftwell/runs/fileoperations.h"
#include "standin/testworkspace.h"

#include <array>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <regex>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace {

// The brace that closes the document follows the members directly, so these have to end with a
// line break. The format brings its own version along.
std::string Document(const char* format, const std::string& members) {
    return std::string("<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} format:") + format +
           " -->\n{\n" + members + "}\n";
}
std::string Particles(const std::string& members) {
    return Document("kpcf57:version{4f75132e-4f5d-493c-958e-3bb4328089ba}", members);
}
std::string SmartProp(const std::string& members) {
    return Document("smartprop2:version{4dddb66e-c6ed-4bd0-a4ef-afb45a02acc2}", members);
}
std::string Data(const std::string& members) {
    return Document("generic:version{7412167c-06e9-4698-aff2-e63eb59037e7}", members);
}

// A camp: a fire with sparks, and a tent. The sparks' material is shared with the lamp.
struct Camp : TestWorkspace {
    // Beyond the fire and the tent there are two traps: hen and egg name each other, and ash.txt
    // belongs to ash.png by its name alone. The tent is named by camp.ksmart and camp.kdata, which
    // most moves here leave in place. With a depot, the workspace has version control too.
    explicit Camp(bool withDepot = false)
        : TestWorkspace(
              {{"content/village/particles/fire.kpcf",
                Particles("\tmaterial = resource:\"materials/ember.kmat\"\n\tchild = "
                          "resource:\"particles/sparks.kpcf\"\n")},
               {"content/village/particles/sparks.kpcf", Particles("\tmaterial = resource:\"materials/glow.kmat\"\n")},
               {"content/village/particles/lamp.kpcf", Particles("\tmaterial = resource:\"materials/glow.kmat\"\n")},
               {"content/village/particles/hen.kpcf", Particles("\tchild = resource:\"particles/egg.kpcf\"\n")},
               {"content/village/particles/egg.kpcf", Particles("\tchild = resource:\"particles/hen.kpcf\"\n")},
               {"content/village/materials/ember.kmat",
                "\"Layer0\"\n{\n\t\"shader\"\t\"camp.kfx\"\n\t\"TextureColor\"\t\"materials/ash.png\"\n}\n"},
               {"content/village/materials/glow.kmat", "\"Layer0\"\n{\n\t\"shader\"\t\"camp.kfx\"\n}\n"},
               {"content/village/materials/ash.png", ""},
               {"content/village/materials/ash.txt", "nolod 1"},
               {"content/village/smartprops/tent.ksmart", SmartProp("\tm_Children = [ ]\n")},
               {"content/village/smartprops/camp.ksmart",
                SmartProp(
                    "\tm_Children = [\n\t\t{\n\t\t\t_class = \"CSmartPropElement_SmartProp\"\n\t\t\tm_sSmartProp = "
                    "resource:\"smartprops/tent.ksmart\"\n\t\t},\n\t]\n")},
               {"content/village/scripts/camp.kdata", Data("\tprop = resource:\"smartprops/tent.ksmart\"\n")}},
              withDepot) {}
    ~Camp() {
        // The process knows one workspace, and the next test has another.
        CAssetsCache& cache = GetAssetsCache();
        // The cache is made anew in the same storage, so GetAssetsCache() goes on returning a
        // valid object. Nothing may use it between these two calls.
        std::destroy_at(&cache);
        std::construct_at(&cache);
    }

    std::string Content(const std::string& name) const { return Read("content/village/" + name); }
    bool Has(const std::string& name) const { return std::filesystem::exists(NativePath("content/village/" + name)); }
    // What any file names and nobody has.
    std::string FindMissingFiles() const {
        // Finds lower-case names with a folder and one of four extensions. Names with digits, and
        // "./tent.ksmart" with nothing but a dot as its folder, are passed over, so tests look for
        // those themselves.
        static const std::regex names("[a-z_/]+/[a-z_]+\\.(kpcf|kmat|png|ksmart)");
        std::string missing;
        for (const auto& [file, content] : Snapshot())
            for (std::sregex_iterator name(content.begin(), content.end(), names), end; name != end; ++name)
                if (file.starts_with("content/") && !Has(name->str())) missing += file + ": " + name->str() + '\n';
        return missing;
    }
    // All files with their content, but for the dependency cache.
    std::map<std::string, std::string> Snapshot() const {
        // Holds names and bytes, so two equal snapshots say nothing about permissions, owners,
        // times or empty folders.
        std::map<std::string, std::string> files;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(NativePath("")))
            if (entry.is_regular_file()) {
                const std::string name = std::filesystem::relative(entry.path(), NativePath(""));
                if (name.find("/dev/") == name.npos) files[name] = Read(name);
            }
        return files;
    }
};

// The report is copied out of the buffer, which ends with the function that ran the batch.
struct Outcome {
    bool succeeded;
    std::string report;
};
// Moves the files to one folder. One may have a place of its own: "materials/ember.kmat>other/ember.kmat".
Outcome Transfer(const std::vector<std::string>& names, CopyRenameBatch_t batch, const char* folder, bool move) {
    // The batch came by value, so a test can use its settings again without the entries of the
    // last run.
    for (const std::string& name : names) {
        CopyRenameFileBase_t file;
        file.sourceName = name.substr(0, name.find('>'));
        file.bMove = move;
        // With the folder "moved", "materials/ember.kmat" goes to moved/ember.kmat and loses its
        // old folder. What follows a ">" is taken as it is, and the folder then doesn't matter.
        const std::string destination = name.find('>') == name.npos
                                            ? ComposeFileName(folder, K_UnqualifiedFileName(name))
                                            : name.substr(name.find('>') + 1);
        // Fills in the new name and both full paths from the source name and the wanted
        // destination.
        ComposeDestinationPaths({},
                                destination.c_str(),
                                file.sourceName.c_str(),
                                &file.destinationName,
                                &file.sourcePath,
                                &file.destinationPath);
        batch.entries.push_back(file);
    }
    CBufferString report;
    CopyRenameResult_t result;
    result.report = &report;
    CopyOrMoveAssets(batch, result);
    return {result.bSuccess, report};
}
Outcome Move(const std::vector<std::string>& names, const CopyRenameBatch_t& batch, const char* folder = "moved") {
    return Transfer(names, batch, folder, true);
}

// Without bExecute a run is a preview. Overwriting is left as the batch has it by default; the
// tests that need it turn it on themselves.
CopyRenameBatch_t Settings(bool execute, bool usePerforce) {
    CopyRenameBatch_t batch;
    batch.bExecute = execute;
    batch.bUsePerforce = usePerforce;
    batch.bCompile = true;
    batch.changelistDescription = "Move the camp";
    return batch;
}

// The fire names both the sparks and the ember material, so references inside the set are covered;
// the tent is named by files outside it.
const std::vector<std::string> kMoved = {
    "particles/fire.kpcf", "particles/sparks.kpcf", "materials/ember.kmat", "smartprops/tent.ksmart"};
// Whichever goes first, the other still names its old place at that moment.
const std::vector<std::string> kCircle = {"particles/hen.kpcf", "particles/egg.kpcf"};

TEST(MoveAssets, EveryReferenceFollows) {
    // Both ways of changing files have to give the same result, so each gets a camp of its own.
    for (const bool usePerforce : {false, true}) {
        SCOPED_TRACE(usePerforce);
        const Camp camp(usePerforce);
        const auto before = camp.Snapshot();
        const Outcome preview = Move(kMoved, Settings(false, usePerforce));
        EXPECT_TRUE(preview.succeeded) << preview.report;
        // A preview reports like a real run and leaves the disk as it was.
        EXPECT_EQ(camp.Snapshot(), before);

        const Outcome outcome = Move(kMoved, Settings(true, usePerforce));
        EXPECT_TRUE(outcome.succeeded) << outcome.report;
        for (const auto& [name, content] : camp.Snapshot()) {
            // The game folder has compiled files, which aren't compared here.
            if (!name.starts_with("content/")) continue;
            // No content file may be left at an old place, and none may still contain an old name.
            // "content/village/moved/fire.kpcf" passes, since it doesn't end with
            // "particles/fire.kpcf".
            for (const std::string& old : kMoved) {
                EXPECT_FALSE(name.ends_with(old)) << name;
                EXPECT_EQ(content.find(old), std::string::npos) << name << content;
            }
        }
        EXPECT_TRUE(camp.Has("moved/fire.kpcf"));
        EXPECT_TRUE(camp.Has("materials/glow.kmat")); // shared, and not asked for
        // The glow material stayed where it was, so nothing in this file had a reason to change,
        // down to the last byte.
        EXPECT_EQ(camp.Content("moved/sparks.kpcf"), before.at("content/village/particles/sparks.kpcf"));
        EXPECT_NE(camp.Content("smartprops/camp.ksmart").find("resource:\"moved/tent.ksmart\""), std::string::npos);
        EXPECT_NE(camp.Content("scripts/camp.kdata").find("resource:\"moved/tent.ksmart\""), std::string::npos);

        // The next move finds the referrers where they are now.
        EXPECT_TRUE(Move({"moved/sparks.kpcf"}, Settings(true, usePerforce), "again").succeeded);
        EXPECT_NE(camp.Content("moved/fire.kpcf").find("again/sparks.kpcf"), std::string::npos);
    }
}

// Neither of them names the material: it comes with the mesh of a prefab that another one shows.
TEST(MoveAssets, ModelsFollowTheMaterialsOfTheirPrefabs) {
    const Camp camp;
    const auto write = [&](const char* name, const std::string& nodes) {
        camp.Write(std::string("content/village/models/") + name,
                   Document("modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e}",
                            "rootNode = { _class = \"RootNode\" children = [ " + nodes + " ] }\n"));
    };
    // The way to the material is kettle, pot, lid, lid.smd, and for the pan it is one prefab
    // shorter. The mesh writes it as "materials/glow", without an extension.
    const std::string mesh =
        R"({ _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "models/lid.smd" } ] })";
    write("lid.kmdl_prefab", mesh);
    write("pot.kmdl_prefab", R"({ _class = "Prefab" target_file = "models/lid.kmdl_prefab" })");
    write("kettle.kmdl", R"({ _class = "Prefab" target_file = "models/pot.kmdl_prefab" })");
    write("pan.kmdl", R"({ _class = "Prefab" target_file = "models/lid.kmdl_prefab" })");
    camp.Write("content/village/models/lid.smd",
               "version 1\nnodes\n0 \"root\" -1\nend\nskeleton\ntime 0\n0 0 0 0 0 0 0\nend\ntriangles\n"
               "materials/glow\n0 0 0 0 0 0 1 0 0\n0 1 0 0 0 0 1 1 0\n0 0 1 0 0 0 1 0 1\nend\n");
    const auto before = camp.Snapshot();
    const Outcome outcome = Move({"materials/glow.kmat"}, Settings(true, false));
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    // The mesh goes on naming the old material, so each model needs a pair that leads from the old
    // name to the new one.
    for (const char* model : {"models/kettle.kmdl", "models/pan.kmdl"}) {
        static const std::regex pair("from = \"materials/glow.kmat\"\\s+to = (resource:)?\"moved/glow.kmat\"");
        EXPECT_TRUE(std::regex_search(camp.Content(model), pair)) << camp.Content(model);
    }
    // The prefabs stay as they are, since the models that show them carry the replacement.
    for (const char* prefab : {"models/lid.kmdl_prefab", "models/pot.kmdl_prefab"})
        EXPECT_EQ(camp.Content(prefab), before.at(std::string("content/village/") + prefab));

    // The mesh still has the first name, so a second move has to change the goal of the existing
    // pair.
    EXPECT_TRUE(Move({"moved/glow.kmat"}, Settings(true, false), "again").succeeded);
    EXPECT_NE(camp.Content("models/kettle.kmdl").find("again/glow.kmat"), std::string::npos);
}

TEST(MoveAssets, VersionControlSeesEveryStepInOneChangelist) {
    const Camp camp(true);
    // Setting up the camp is in the journal too and has to go before the steps are compared.
    camp.Host().GetJournal().Clear();
    EXPECT_TRUE(Move({"smartprops/tent.ksmart"}, Settings(true, true)).succeeded);
    std::string steps;
    for (const JournalEntry& entry : camp.Host().GetJournal().Entries())
        if (entry.path.starts_with("c:/content/") && entry.operation != "write")
            steps += entry.operation + ' ' + entry.path.substr(19) + " (" + entry.changelist + ")\n";
    // The order matters: the new file exists before the referrers are edited, and the old one is
    // deleted last. A stop in between therefore leaves no name without a file. The copy is done on
    // the disk and has no changelist.
    EXPECT_EQ(steps,
              "branch moved/tent.ksmart (Move the camp)\n"
              "edit moved/tent.ksmart (Move the camp)\n"
              "copy moved/tent.ksmart ()\n"
              "edit scripts/camp.kdata (Move the camp)\n"
              "edit smartprops/camp.ksmart (Move the camp)\n"
              "delete smartprops/tent.ksmart (Move the camp)\n");
}

TEST(MoveAssets, CopiesReferToEachOtherAndLeaveTheRestAlone) {
    const Camp camp;
    const auto before = camp.Snapshot();
    EXPECT_TRUE(Transfer(kMoved, Settings(true, false), "copied", false).succeeded);
    const auto after = camp.Snapshot();
    // Files that named the originals must go on doing so, which is why the whole snapshot is
    // compared, referrers included.
    for (const auto& [name, content] : before) EXPECT_EQ(after.at(name), content) << name;
    EXPECT_NE(camp.Content("copied/fire.kpcf").find("copied/sparks.kpcf"), std::string::npos);
}

TEST(MoveAssets, NothingIsLedToAFileThatIsMissing) {
    const Camp camp;
    // The material is known by its compiled file alone, so there is nothing to move.
    std::filesystem::remove(camp.NativePath("content/village/materials/ember.kmat"));
    camp.Write("game/village/materials/ember.kmat_c", "");
    const Outcome outcome = Move({"materials/ember.kmat", "particles/fire.kpcf"}, Settings(true, false));
    EXPECT_NE(outcome.report.find("WARNING: Asset content file does not exist materials/ember.kmat"),
              std::string::npos);
    // The missing file is taken out of the count instead of failing the run.
    EXPECT_NE(outcome.report.find("1 / 1 files processed."), std::string::npos) << outcome.report;
    // The fire moves but keeps the old name of the material. The new one would lead to a file that
    // was never written.
    EXPECT_NE(camp.Content("moved/fire.kpcf").find("materials/ember.kmat"), std::string::npos);
}

TEST(MoveAssets, CountsTheFilesWhoseReferencesWereRewritten) {
    const Camp camp;
    camp.Write("content/village/models/old.abc", "\x89HDF\r\n");
    CopyRenameBatch_t batch = Settings(true, false);
    for (const char* name : {"materials/ash.png", "models/old.abc"}) { // nobody can read the second one
        CopyRenameFileBase_t& file = batch.entries.emplace_back();
        file.sourceName = name;
        file.destinationName = std::string("moved/") + K_UnqualifiedFileName(name);
        file.sourcePath = "c:/content/village/" + file.sourceName;
        // A name without a drive and folders is no full path, so the first run has to refuse the
        // batch.
        file.destinationPath = file.destinationName;
        file.bMove = true;
    }
    CBufferString report;
    CopyRenameResult_t result{.report = &report};
    CopyOrMoveAssets(batch, result);
    EXPECT_FALSE(result.bSuccess) << "the destinations are no paths";
    // The same entries run again with full paths. The refused run must have left the files in
    // place.
    for (CopyRenameFileBase_t& file : batch.entries)
        file.destinationPath = "c:/content/village/" + file.destinationName;
    CopyOrMoveAssets(batch, result);
    EXPECT_TRUE(result.bSuccess) << report;
    // The result object is used for both runs, so the first may not leave a count behind. The file
    // that can't be read moves without adding to it.
    EXPECT_EQ(result.nFixedUp, 1) << "the material that names the image";
    EXPECT_TRUE(camp.Has("moved/old.abc"));
}

TEST(MoveAssets, FoldersAndFilesMayBeSpelledWithCapitals) {
    Camp camp;
    const std::string inn = "content/Inn/Scripts/Inn.kdata";
    camp.Write(inn, Data("\tprop = resource:\"smartprops/tent.ksmart\"\n"));
    // The mod "Inn" is new, so the workspace has to look for it again.
    camp.Reopen();
    const Outcome outcome = Move({"smartprops/tent.ksmart"}, Settings(true, false));
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    // The referrer is rewritten under the spelling it has on disk, not beside it in lower case.
    EXPECT_NE(camp.Read(inn).find("moved/tent.ksmart"), std::string::npos);
    // Names of assets are given in lower case, and the file is found all the same. The mod's
    // folder keeps its capital in the new path, while the new file takes the lower-case name.
    EXPECT_TRUE(Move({"scripts/inn.kdata"}, Settings(true, false)).succeeded);
    EXPECT_TRUE(std::filesystem::exists(camp.NativePath("content/Inn/moved/inn.kdata")));
}

// Only new names have to be plain.
TEST(MoveAssets, ExistingFilesMayBeCalledWhateverArtistsLike) {
    // The signs @, # and % mean something to version control, so that name is tried without it,
    // and a plain one takes its place otherwise.
    for (const bool usePerforce : {false, true})
        for (const char* name :
             {"Old Camp", "l\u00f6we", "list (1)", "a+b & c's", "[x]{y}=~!", usePerforce ? "a" : "@#%"}) {
            SCOPED_TRACE(name);
            Camp camp(usePerforce);
            const std::string list = std::string("scripts/") + name + ".kdata", image = std::string(name) + ".png";
            camp.Write("content/village/" + list, Data("\tprop = resource:\"smartprops/tent.ksmart\"\n"));
            camp.Write("content/village/materials/" + image, "");
            camp.Write("content/village/materials/new.kmat",
                       "\"Layer0\"\n{\n\t\"shader\"\t\"camp.kfx\"\n\t\"TextureColor\"\t\"materials/" + image +
                           "\"\n}\n");
            camp.Reopen();
            // First the odd file is a referrer that has to be rewritten in place. After that it is
            // moved itself, together with the image whose odd name stands in a material.
            const Outcome used = Move({"smartprops/tent.ksmart", "materials/new.kmat"}, Settings(true, usePerforce));
            EXPECT_TRUE(used.succeeded) << used.report;
            EXPECT_NE(camp.Content(list).find("moved/tent.ksmart"), std::string::npos);
            // Asset names are in lower case, so "Old Camp" is asked for as scripts/old camp.kdata,
            // while the file on disk has its capitals.
            const Outcome renamed =
                Move({LowerText(list) + ">moved/list.kdata", LowerText("materials/" + image) + ">moved/new.png"},
                     Settings(true, usePerforce));
            EXPECT_TRUE(renamed.succeeded) << renamed.report;
            EXPECT_NE(camp.Content("moved/new.kmat").find("moved/new.png"), std::string::npos);
        }
}

// It would read them as something else, and change another file.
TEST(MoveAssets, VersionControlIsToldNoNamesWithItsOwnSigns) {
    Camp camp(true);
    camp.Write("content/village/scripts/camp#2.kdata", Data("\tprop = resource:\"smartprops/tent.ksmart\"\n"));
    camp.Reopen();
    // The rest makes sense only with the file in the depot, hence the assertion.
    ASSERT_TRUE(g_pP4->Add("c:/content/village/scripts/camp#2.kdata"));
    // Adding the file has used its name, which must not count against the move.
    camp.Host().GetJournal().Clear();
    const Outcome outcome = Move({"scripts/camp#2.kdata>scripts/camp2.kdata"}, Settings(true, true));
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    // Version control can't be asked to delete a file with this sign, so the report leaves that to
    // the user.
    EXPECT_NE(outcome.report.find("If the depot has this file, delete it there"), std::string::npos);
    EXPECT_TRUE(camp.Has("scripts/camp2.kdata") && !camp.Has("scripts/camp#2.kdata"));
    // These operations happen on the disk, where a # is an ordinary letter. Everything else in the
    // journal must be free of it, both in the path and in the source.
    const std::set<std::string> ofDisk{"write", "copy", "remove"};
    for (const JournalEntry& entry : camp.Host().GetJournal().Entries())
        EXPECT_TRUE(ofDisk.contains(entry.operation) || (entry.path + entry.source).find('#') == std::string::npos)
            << entry.operation;
}

TEST(MoveAssets, AModMayBeCalledWhateverArtistsLike) {
    Camp camp;
    // Content() and Has() look in content/village, so from here on the file has to be read by its
    // full path.
    std::filesystem::rename(camp.NativePath("content/village"), camp.NativePath("content/My Village"));
    camp.Reopen();
    const Outcome outcome = Move({"smartprops/tent.ksmart"}, Settings(true, false));
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    EXPECT_NE(camp.Read("content/My Village/scripts/camp.kdata").find("moved/tent.ksmart"), std::string::npos);
}

// Each time a bit later: one is new, and the other had been rewritten already.
TEST(MoveAssets, FilesThatOthersSaveMeanwhileFollow) {
    // Each round lets the callback run one call to version control later than the round before.
    // The first round whose move ends before that call is the last, so every point where others
    // could save has been tried.
    bool wasSaved = true;
    int calls = 0;
    for (; wasSaved; ++calls) {
        const Camp camp(true);
        const LostPerforce perforce(calls, [&] {
            // camp.kdata gets the old name back although the move may have rewritten it, and
            // new.kdata didn't exist when the referrers were collected.
            for (const char* name : {"camp", "new"})
                camp.Write(std::string("content/village/scripts/") + name + ".kdata",
                           Data("\tprop = resource:\"smartprops/tent.ksmart\"\n"));
            // This reference is relative to the file's own folder, so it has to be recognised
            // without the full name of the tent.
            camp.Write("content/village/smartprops/new.ksmart",
                       SmartProp("\tm_Children = [ { _class = \"CSmartPropElement_SmartProp\" m_sSmartProp = "
                                 "resource:\"./tent.ksmart\" } ]\n"));
            // The update may tell the cache of the new files before the move looks for them
            // itself. Both ways have to work.
            if (calls % 2 == 0) GetAssetsCache().UpdateCacheWithUI(nullptr); // as a window does that opens
        });
        const Outcome outcome = Move({"smartprops/tent.ksmart"}, Settings(true, true));
        EXPECT_TRUE(outcome.succeeded) << outcome.report;
        EXPECT_EQ(camp.FindMissingFiles(), "") << calls;
        // FindMissingFiles() doesn't see a name that begins with "./", so it is looked for here.
        EXPECT_EQ(camp.Content("smartprops/new.ksmart").find("./tent"), std::string::npos) << calls;
        wasSaved = perforce.WasLost();
    }

    // Some programs write into the file itself, or save one after the other. The last call is made before the end of
    // the move.
    const Camp camp(true);
    // Declared before the callback that starts it, so it outlives that callback.
    std::jthread writer;
    // The loop adds one more after its last round. If a move makes 5 calls, rounds 0 to 4 save
    // something, round 5 doesn't, and calls is 6; calls - 2 is then 4, the last call that is made.
    const LostPerforce perforce(calls - 2, [&] {
        // The file is there at once but empty, as if a program had just opened it for writing. Its
        // content comes about 10 milliseconds later, and the other two files follow about 70
        // milliseconds apart.
        camp.Write("content/village/scripts/slow.kdata", "");
        writer = std::jthread([&] {
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
            for (const char* name : {"slow", "next", "last"}) {
                camp.Write(std::string("content/village/scripts/") + name + ".kdata",
                           Data("\tprop = resource:\"smartprops/tent.ksmart\"\n"));
                std::this_thread::sleep_for(std::chrono::milliseconds(70));
            }
        });
    });
    const Outcome outcome = Move({"smartprops/tent.ksmart"}, Settings(true, true));
    // If the callback hasn't run, there is no thread, and joining would throw. The assertion
    // leaves the test before that.
    ASSERT_TRUE(perforce.WasLost());
    // The last file has to be written before anyone looks for missing names.
    writer.join();
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    EXPECT_EQ(camp.FindMissingFiles(), "");
}

TEST(MoveAssets, FilesThatOthersSaveDuringTheCompileFollow) {
    const Camp camp;
    // Stands for a program that saves while the compiler works. By then the known referrers have
    // been rewritten, so the new file has to be found afterwards.
    struct Compiler : IResourceCompilerSystem {
        explicit Compiler(const Camp& camp) : m_Camp(camp) {}
        bool CompileFile(const char*, const ResourceCompileOptions_t&) override {
            m_Camp.Write("content/village/scripts/new.kdata", Data("\tprop = resource:\"smartprops/tent.ksmart\"\n"));
            return true;
        }
        const Camp& m_Camp;
    } compiler(camp);
    // The system is global and this one lives on the stack, so the old pointer goes back as soon
    // as the move is done.
    IResourceCompilerSystem* const own = std::exchange(g_pResourceCompilerSystem, &compiler);
    const Outcome outcome = Move({"smartprops/tent.ksmart"}, Settings(true, false));
    g_pResourceCompilerSystem = own;
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    EXPECT_NE(camp.Content("scripts/new.kdata").find("moved/tent.ksmart"), std::string::npos) << outcome.report;
}

TEST(MoveAssets, NothingMovesWhenAReferrerCantBeWritten) {
    // In both cases the file to move is fine, but one that names it can't follow: version control
    // can't take its name, or its mod is read-only.
    const struct {
        const char* referrer;
        bool usePerforce;
        const char* message;
    } cases[] = {
        {"village/scripts/camp#2.kdata", true, "ERROR: Version control can't change files with @, #, % or *"},
        {"core/scripts/camps.kdata", false, "ERROR: File is in a read-only search path!"},
    };
    for (const auto& c : cases) {
        Camp camp(c.usePerforce);
        camp.Write(std::string("content/") + c.referrer, Data("\tprop = resource:\"smartprops/tent.ksmart\"\n"));
        camp.Reopen();
        const auto before = camp.Snapshot();
        const Outcome outcome = Move({"smartprops/tent.ksmart"}, Settings(true, c.usePerforce));
        EXPECT_FALSE(outcome.succeeded);
        EXPECT_NE(outcome.report.find(c.message), std::string::npos) << outcome.report;
        // The tent also has referrers that could be written. They must stay untouched too, so the
        // check comes before the first change.
        EXPECT_EQ(camp.Snapshot(), before);
    }
}

// Root may write everything. While this lives, the process and the camp belong to somebody else.
class OrdinaryUser {
public:
    // Does nothing for a user who isn't root, whose rights are limited already. Declare it after
    // the camp: it is then destroyed first, and the camp is cleaned up with the old rights.
    explicit OrdinaryUser(const Camp& camp) {
        if (m_User != 0) return;
        const std::string root = camp.NativePath("");
        // The files are given away first, since changing the owner needs root. The folder itself
        // isn't among its entries and gets its own call.
        for (const auto& entry : std::filesystem::recursive_directory_iterator(root)) Give(entry.path());
        Give(root);
        // Just the effective user changes. The real one is still root, which lets the destructor
        // go back.
        EXPECT_EQ(seteuid(kNobody), 0);
    }
    ~OrdinaryUser() { EXPECT_EQ(seteuid(m_User), 0); }

private:
    static constexpr uid_t kNobody = 65534;
    // The -1 leaves the group as it is.
    static void Give(const std::string& path) { EXPECT_EQ(chown(path.c_str(), kNobody, gid_t(-1)), 0); }
    // Initialised before the constructor's body runs, so it has the user from before the switch.
    const uid_t m_User = geteuid();
};

// Without version control only the disk knows.
TEST(MoveAssets, NothingMovesWhenTheUserMayNotWriteAReferrer) {
    Camp camp;
    const auto before = camp.Snapshot();
    const OrdinaryUser user(camp);
    const std::string folder = camp.NativePath("content/village/scripts");
    // The file keeps its own permissions; it is the folder that takes no new files. That alone has
    // to be enough for the refusal.
    if (chmod(folder.c_str(), 0555) != 0) return; // temporary files are root's alone
    // The preview must find this as well, so that the user learns of it before the run.
    for (const bool execute : {false, true}) {
        const Outcome outcome = Move({"smartprops/tent.ksmart"}, Settings(execute, false));
        EXPECT_FALSE(outcome.succeeded);
        EXPECT_NE(outcome.report.find("Cannot write c:/content/village/scripts/camp.kdata: Permission denied"),
                  std::string::npos)
            << outcome.report;
        EXPECT_EQ(camp.Snapshot(), before);
    }
    // Files can't be deleted from a folder without write permission, so it gets that back.
    chmod(folder.c_str(), 0755);
}

TEST(MoveAssets, AColleaguesFileCanBeReplacedByACopy) {
    if (geteuid() != 0) return; // only root can give files away
    const Camp camp;
    const OrdinaryUser user(camp);
    const std::string lamp = camp.NativePath("content/village/particles/lamp.kpcf");
    // Opening for appending tries whether the user can write here and changes no content.
    if (!std::ofstream(lamp, std::ios::app)) return; // temporary files are root's alone
    // Root is needed for a moment to give the lamp away. The file then belongs to somebody else,
    // but its folder still belongs to the user, who may therefore replace the file without writing
    // into it.
    EXPECT_EQ(seteuid(0), 0);
    EXPECT_EQ(chown(lamp.c_str(), 0, 0), 0);
    EXPECT_EQ(seteuid(65534), 0);
    CopyRenameBatch_t settings = Settings(true, false);
    settings.bOverwrite = true;
    settings.bCompile = false;
    const Outcome outcome = Transfer({"particles/fire.kpcf>particles/lamp.kpcf"}, settings, "", false);
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    // A single copy names the same files as its original, so the two are equal byte by byte.
    EXPECT_EQ(camp.Content("particles/lamp.kpcf"), camp.Content("particles/fire.kpcf"));
}

TEST(MoveAssets, TheVerdictCountsTheWarnings) {
    Camp camp;
    // coal.png is the image that gets replaced. The camp's ash.png has a text but no mip image, so
    // nothing comes to replace coal_mip0.png, and it would be taken for a part of the new image.
    for (const char* name : {"coal.png", "coal.txt", "coal_mip0.png"})
        camp.Write(std::string("content/village/materials/") + name, "");
    camp.Write("content/village/materials/cheap.kmat",
               "\"Layer0\"\n{\n\t\"Fallback\" { \"TextureColor\" \"materials/ash.png\" }\n}\n");
    const std::string locked = "content/village/scripts/locked.kdata";
    camp.Write(locked, "");
    camp.Reopen();
    const OrdinaryUser user(camp);
    // Without read permission nobody can tell whether this file names the image, and the run has
    // to say so.
    if (chmod(camp.NativePath(locked).c_str(), 0) != 0) return; // temporary files are root's alone
    // A preview is enough, since the warnings belong to the check. They don't make it fail.
    CopyRenameBatch_t settings = Settings(false, false);
    settings.bOverwrite = true;
    const Outcome outcome = Move({"materials/ash.png>materials/coal.png"}, settings);
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    // Three separate findings, hence the 3 in the verdict: the locked file, the mip image that
    // stays, and the material with the nested block.
    for (const char* text : {"Nobody knows what these files refer to",
                             "stays, and belongs to the new one now:<br>&nbsp;&nbsp;materials/coal_mip0.png<br>",
                             "a block that doesn't follow moves:<br>&nbsp;&nbsp;materials/cheap.kmat<br>",
                             "WARNING: 3 warnings reported"})
        EXPECT_NE(outcome.report.find(text), std::string::npos) << text << outcome.report;
}

TEST(MoveAssets, AReadOnlyFileIsOnlyReplacedWithVersionControl) {
    for (const bool usePerforce : {false, true}) {
        const Camp camp(usePerforce);
        // With version control, a read-only file is one that nobody has checked out yet, and the
        // run can do that. Without it, the flag is taken as a wish to keep the file.
        std::filesystem::permissions(camp.NativePath("content/village/particles/lamp.kpcf"),
                                     std::filesystem::perms(0444));
        const auto before = camp.Snapshot();
        CopyRenameBatch_t settings = Settings(true, usePerforce);
        settings.bOverwrite = true;
        const Outcome outcome = Move({"particles/fire.kpcf", "particles/sparks.kpcf>particles/lamp.kpcf"}, settings);
        EXPECT_EQ(outcome.succeeded, usePerforce) << outcome.report;
        // The refusal concerns the sparks, but the fire has to stay as well.
        EXPECT_EQ(camp.Snapshot() == before, !usePerforce);
    }
}

TEST(MoveAssets, WhatCantBeDoneMovesNothing) {
    // In each case the first file could move by itself, and the snapshot shows that it doesn't.
    // The second case is a swap, where each file waits for the other to leave.
    const struct {
        std::vector<std::string> files;
        const char* message;
    } cases[] = {
        {{"particles/fire.kpcf", "materials/ember.kmat>moved/fire.kpcf"}, "already exists - skipping"},
        {{"particles/fire.kpcf>particles/sparks.kpcf", "particles/sparks.kpcf>particles/fire.kpcf"},
         "belongs to a file of the same run, which has to move first"},
        {{"particles/fire.kpcf", "particles/sparks.kpcf>particles/lamp.kpcf"}, "already exists - skipping"},
        {{"particles/fire.kpcf", "particles/sparks.kpcf>particles/sparks.png"}, "can't have this name"},
        {{"particles/fire.kpcf", "materials/ash.png>materials/ash.tga"}, "can't have this name"},
        // A file stands where a folder should be.
        {{"particles/fire.kpcf",
          "particles/sparks.kpcf",
          "materials/ember.kmat>scripts/camp.kdata/ember.kmat",
          "smartprops/tent.ksmart",
          "particles/lamp.kpcf"},
         "Cannot write c:/content/village/scripts/camp.kdata/ember.kmat: Not a directory"},
    };
    for (const bool overwrite : {false, true})
        for (const auto& c : cases) {
            // The lamp is in the way just as long as overwriting is off. The other cases fail
            // either way: two files of one run can't share a name even with it, and an extension
            // can't change.
            if (overwrite && c.files[1].ends_with("lamp.kpcf")) continue;
            const Camp camp;
            const auto before = camp.Snapshot();
            CopyRenameBatch_t settings = Settings(true, false);
            settings.bOverwrite = overwrite;
            const Outcome outcome = Move(c.files, settings);
            EXPECT_FALSE(outcome.succeeded);
            EXPECT_NE(outcome.report.find(c.message), std::string::npos) << outcome.report;
            EXPECT_EQ(outcome.report.find("SUCCESS</font>"), std::string::npos) << "nothing is compiled";
            EXPECT_EQ(camp.Snapshot(), before);
        }
}

// The stand-in finds its files by this folder too, so only the questions that need no file are asked.
TEST(MoveAssets, WithoutAFolderOfThisMachineThereIsNoTrashButTheSameConflicts) {
    CopyRenameFileBase_t a, b;
    a.sourcePath = "c:/content/village/a.kmat";
    b.sourcePath = "c:/content/village/b.kmat";
    a.bMove = true;
    a.destinationPath = "c:/content/village/x.kmat";
    // The same path as above, but with backslashes and a capital letter. It has to be seen as the
    // same file.
    b.destinationPath = "c:\\content\\village\\X.kmat";
    SetWorkspaceFolder("");
    CBufferString report;
    // A move puts the old file into the trash, so it is refused when there is none.
    EXPECT_FALSE(CheckDisk({}, a, &report));
    EXPECT_NE(report.find("There is no trash"), report.npos);
    const CopyRenameFileBase_t* files[] = {&a, &b};
    // The first file gets the name, and the conflict is reported for the second, although that one
    // is a copy.
    EXPECT_EQ(FindDestinationConflicts(files)[1], DestinationConflict::Taken);
}

TEST(MoveAssets, AFileMayTakeThePlaceThatAnEarlierOneLeaves) {
    const Camp camp;
    const auto before = camp.Snapshot();
    // The sparks leave their place before the lamp takes it, so the order of the list matters. The
    // glow material isn't moving, which makes the last entry impossible.
    std::vector<std::string> files = {"particles/sparks.kpcf>particles/old.kpcf",
                                      "particles/lamp.kpcf>particles/sparks.kpcf",
                                      "materials/ember.kmat>materials/glow.kmat"};
    for (const bool execute : {false, true}) {
        const Outcome refused = Move(files, Settings(execute, false));
        EXPECT_FALSE(refused.succeeded);
        EXPECT_NE(refused.report.find("already exists - skipping"), std::string::npos) << refused.report;
        EXPECT_EQ(camp.Snapshot(), before) << "the last file is in the way of all";
    }
    files.pop_back();
    const Outcome preview = Move(files, Settings(false, false));
    EXPECT_TRUE(preview.succeeded);
    // The place is free by the time the lamp arrives, so the preview must not speak of overwriting
    // anything.
    EXPECT_EQ(preview.report.find("overwrit"), std::string::npos) << preview.report;
    const Outcome outcome = Move(files, Settings(true, false));
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    // Both files name the glow material, which stays, so their contents go over unchanged. The old
    // name now belongs to the former lamp, and the fire has to follow the real sparks to old.kpcf
    // instead.
    EXPECT_EQ(camp.Content("particles/old.kpcf"), before.at("content/village/particles/sparks.kpcf"));
    EXPECT_EQ(camp.Content("particles/sparks.kpcf"), before.at("content/village/particles/lamp.kpcf"));
    EXPECT_FALSE(camp.Has("particles/lamp.kpcf"));
    EXPECT_NE(camp.Content("particles/fire.kpcf").find("particles/old.kpcf"), std::string::npos);
}

// Moves the files again and again, and loses version control later each time.
void TestStoppedMoves(const std::vector<std::string>& files) {
    // Each round stops one call later, until a move gets through without losing version control.
    // That tries every call as a stopping point.
    bool wasLost = true;
    for (int calls = 0; wasLost; ++calls) {
        SCOPED_TRACE(files[0] + ' ' + std::to_string(calls));
        const Camp camp(true);
        const auto before = camp.Snapshot();
        std::string report;
        {
            // Version control is lost for this block only. The second move below has it again.
            const LostPerforce perforce(calls);
            const Outcome outcome = Move(files, Settings(true, true));
            // Has to be asked before the object ends with the block.
            wasLost = perforce.WasLost();
            report = outcome.report;
            EXPECT_EQ(outcome.succeeded, !wasLost) << report;
        }
        // Wherever the move stopped, each name that is found must lead to a file, old or new.
        EXPECT_EQ(camp.FindMissingFiles(), "");
        const bool hasBegun = camp.Snapshot() != before;
        // When the first call fails, nothing may have changed yet.
        EXPECT_TRUE(calls > 0 || !hasBegun) << "nobody could be asked whether to go on without it";
        // Once something has changed, the report has to tell how to complete the move.
        EXPECT_TRUE(!wasLost || !hasBegun || report.find("\"Overwrite Existing Files?\" completes") != report.npos)
            << report;

        std::vector<std::string> left;
        // Files that have left their old place can't be moved again. After a complete run nothing
        // is left, and a move without files has to succeed too.
        std::ranges::copy_if(files, std::back_inserter(left), [&](const std::string& name) { return camp.Has(name); });
        CopyRenameBatch_t again = Settings(true, true);
        // The stopped run may have written the new files already, and these have to be replaced.
        again.bOverwrite = true;
        const Outcome outcome = Move(left, again);
        EXPECT_TRUE(outcome.succeeded) << outcome.report;
        EXPECT_EQ(camp.FindMissingFiles(), "");
        for (const std::string& name : files) {
            EXPECT_FALSE(camp.Has(name)) << name;
            EXPECT_TRUE(camp.Has("moved/" + K_UnqualifiedFileName(name))) << name;
        }
        EXPECT_EQ(camp.Has("materials/ash.txt"), camp.Has("materials/ash.png")) << "it belongs to the image";
        // One failure is enough; later rounds would mostly repeat it, and the loop might not end.
        if (testing::Test::HasFailure()) break;
    }
}
TEST(MoveAssets, WhereverItStopsEveryNameLeadsToAFileAndItCanBeRepeated) {
    // The three sets cover references from outside, a circle, and an image whose text has to go
    // along.
    TestStoppedMoves(kMoved);
    TestStoppedMoves(kCircle);
    TestStoppedMoves({"materials/ash.png"});
}

// Other names stand in them for as long as they wait for their turn.
TEST(MoveAssets, TheTrashHasTheFilesOfACircleAsTheyWere) {
    // The trash is below the user's data folder, so the variable must be set for this test.
    const std::filesystem::path trash = std::string(getenv("XDG_DATA_HOME")) + "/Trash";
    // An older file of the same name would make the trash choose another name for the new one.
    std::filesystem::remove_all(trash);
    const Camp camp;
    const auto before = camp.Snapshot();
    EXPECT_TRUE(Move(kCircle, Settings(true, false)).succeeded);
    for (const std::string& name : kCircle) {
        std::ifstream file(trash / "files" / K_UnqualifiedFileName(name));
        // During the move each file of the circle is changed to lead to the other's place for the
        // time being. What goes into the trash has to be the content from before that.
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), before.at("content/village/" + name));
    }
}

// A file of the mod that is searched first is found by the name, whoever else has it.
TEST(MoveAssets, ANameOfAnotherModIsNotTaken) {
    Camp camp;
    // The village is searched first, then base, then core, which is also read-only.
    camp.Write("gameinfo.gi", R"("GameInfo" { "mods" { "village" "" "base" "" "core" "readonly" } })");
    camp.Write("content/base/scripts/inn.kdata", Data("\tx = 1\n"));
    camp.Write("content/village/scripts/first.kdata", Data("\tx = 2\n"));
    camp.Write("content/core/materials/gray.kmat", "\"Layer0\"\n{\n}\n");
    camp.Write("content/core/scripts/gray.kdata", Data("\tx = resource:\"materials/gray.kmat\"\n"));
    camp.Reopen();
    // The inn is in base and would get a name that the village has too. Whoever names it would
    // then find the village's file, so the move is refused although the place in base is free.
    const Outcome refused = Move({"scripts/inn.kdata>scripts/first.kdata"}, Settings(true, false));
    EXPECT_FALSE(refused.succeeded);
    EXPECT_NE(refused.report.find("References would lead to the file of this name in another mod"), std::string::npos)
        << refused.report;

    // The other way round, the moved file is found first, and references to it are right. This is
    // allowed, with a word about the file in core that it hides.
    const Outcome hides = Move({"materials/ember.kmat>materials/gray.kmat"}, Settings(true, false));
    EXPECT_TRUE(hides.succeeded) << hides.report;
    EXPECT_NE(hides.report.find("Hides the file of this name in another mod"), std::string::npos);
    // Core's file names its own material again.
    const Outcome back = Move({"materials/gray.kmat>materials/ash.kmat"}, Settings(true, false));
    EXPECT_TRUE(back.succeeded) << back.report;
}

struct CampFile {
    std::string from, to;
    bool isMove;
};
// Unlike Transfer(), this takes a copy or a move for each file and full names for both ends, so
// one source can appear twice. Everything stays in the village.
Outcome TransferEach(const std::vector<CampFile>& files) {
    CopyRenameBatch_t batch = Settings(true, false);
    for (const auto& [from, to, isMove] : files)
        batch.entries.push_back({.sourceName = from,
                                 .destinationName = to,
                                 .sourcePath = "c:/content/village/" + from,
                                 .destinationPath = "c:/content/village/" + to,
                                 .bMove = isMove});
    CBufferString report;
    CopyRenameResult_t result{.report = &report};
    CopyOrMoveAssets(batch, result);
    return {result.bSuccess, report};
}

// A file that moves within its mod still needs what it names; one that leaves the game, too, doesn't.
TEST(MoveAssets, NothingLeavesTheGameThatIsNeededThere) {
    // In the first case the material stays in the game and would lose its image. In the second,
    // hen and egg leave together, and nobody who stays needs them.
    const struct {
        std::vector<std::array<const char*, 2>> files; // their names, and the folder that these get in the content
        bool succeeds;
    } cases[] = {
        {{{"materials/ember.kmat", "village/new/"}, {"materials/ash.png", "other/"}}, false},
        {{{"particles/hen.kpcf", "other/"}, {"particles/egg.kpcf", "other/"}}, true},
    };
    for (const auto& [files, succeeds] : cases) {
        const Camp camp;
        const auto before = camp.Snapshot();
        CopyRenameBatch_t batch = Settings(true, false);
        // The name is what follows the mod's folder: "village/new/" and materials/ember.kmat give
        // new/materials/ember.kmat, while "other/" and materials/ash.png leave materials/ash.png.
        for (const auto& [name, to] : files)
            batch.entries.push_back({.sourceName = name,
                                     .destinationName = (std::string(to) + name).substr(std::string(to).find('/') + 1),
                                     .sourcePath = std::string("c:/content/village/") + name,
                                     .destinationPath = std::string("c:/content/") + to + name,
                                     .bMove = true});
        CBufferString report;
        CopyRenameResult_t result{.report = &report};
        CopyOrMoveAssets(batch, result);
        EXPECT_EQ(result.bSuccess, succeeds) << report;
        EXPECT_EQ(camp.Snapshot() == before, !succeeds);
    }
}

// With a copy and a move of one file, references follow the move, whatever comes first.
TEST(MoveAssets, ABatchMayNameAFileTwice) {
    const std::string tent = "smartprops/tent.ksmart";
    for (const bool copiesFirst : {false, true}) {
        const Camp camp;
        const auto before = camp.Snapshot();
        // A file can't move to two places, and references would have no single goal.
        EXPECT_FALSE(TransferEach({{tent, "a/tent.ksmart", true}, {tent, "b/tent.ksmart", true}}).succeeded);
        EXPECT_EQ(camp.Snapshot(), before);
        std::vector<CampFile> files{{tent, "moved/tent.ksmart", true}, {tent, "copied/tent.ksmart", false}};
        // The copy must not win when it comes first, nor may the move take the file away before it
        // is copied.
        if (copiesFirst) std::ranges::reverse(files);
        EXPECT_TRUE(TransferEach(files).succeeded);
        EXPECT_TRUE(camp.Has("copied/tent.ksmart") && camp.Has("moved/tent.ksmart"));
        EXPECT_FALSE(camp.Has(tent));
        EXPECT_NE(camp.Content("scripts/camp.kdata").find("moved/tent.ksmart"), std::string::npos);
    }
}

TEST(MoveAssets, EachImageHasItsMipImages) {
    const std::string ash = "materials/ash.png", mip = "materials/ash_mip0.png";
    // A mip image goes with its image unless it has an entry of its own. In the second case it
    // does both, since its entry is a copy; in the fourth its own move decides. In the last one
    // both lead to the same place, which is no conflict.
    const struct {
        std::vector<CampFile> files;
        std::string left; // all images afterwards
    } cases[] = {
        {{{ash, "a/ash.png", false}, {ash, "b/ash.png", false}},
         "a/ash.png a/ash_mip0.png b/ash.png b/ash_mip0.png materials/ash.png materials/ash_mip0.png "},
        {{{ash, "a/ash.png", true}, {mip, "b/mip.png", false}}, "a/ash.png a/ash_mip0.png b/mip.png "},
        {{{ash, "a/ash.png", false}, {mip, "b/mip.png", true}},
         "a/ash.png a/ash_mip0.png b/mip.png materials/ash.png "},
        {{{ash, "a/ash.png", true}, {mip, "b/mip.png", true}}, "a/ash.png b/mip.png "},
        {{{ash, "a/ash.png", false}, {mip, "a/ash_mip0.png", true}}, "a/ash.png a/ash_mip0.png materials/ash.png "},
    };
    for (const auto& [files, left] : cases) {
        Camp camp;
        camp.Write("content/village/" + mip, "");
        camp.Reopen();
        const Outcome outcome = TransferEach(files);
        EXPECT_TRUE(outcome.succeeded) << outcome.report;
        std::string images;
        // 16 is the length of "content/village/". The snapshot is sorted by name, and so are the
        // expected lists.
        for (const auto& [name, content] : camp.Snapshot())
            if (name.starts_with("content/") && name.ends_with(".png")) images += name.substr(16) + ' ';
        EXPECT_EQ(images, left);
    }
}

TEST(MoveAssets, AnImageMovesTogetherWithItsMipImages) {
    Camp camp;
    // This material names the mip image itself, so a reference has to follow a file that comes
    // along with another.
    camp.Write("content/village/materials/ash_mip0.png", "");
    camp.Write("content/village/materials/coal.kmat",
               "\"Layer0\"\n{\n\t\"shader\"\t\"camp.kfx\"\n\t\"TextureColor\"\t\"materials/ash_mip0.png\"\n}\n");
    camp.Reopen();
    const Outcome outcome = Move({"materials/ash.png", "materials/ash_mip0.png"}, Settings(true, false));
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    EXPECT_EQ(camp.FindMissingFiles(), "");
    // FindMissingFiles() passes over names with digits, so this name is checked by itself.
    EXPECT_NE(camp.Content("materials/coal.kmat").find("moved/ash_mip0.png"), std::string::npos);
    // This time the image is named alone and has to bring its mip image along.
    EXPECT_TRUE(Move({"moved/ash.png"}, Settings(true, false), "again").succeeded);
    EXPECT_EQ(camp.FindMissingFiles(), "");
}

TEST(MoveAssets, TellsWhichImageLosesASlice) {
    const std::string first = "materials/fog_z000.tga", second = "materials/fog_z001.tga";
    const char* const kWarnings[] = {"Without the number of a first slice, this image finds no others",
                                     "Is lost for this image, which finds it by its name"};
    // The image finds its slices by counting on from its own number. _z000 and the shorter _z00
    // both work, a name without a number finds none, and a second slice that leaves alone is
    // missed by the first.
    const struct {
        std::vector<CampFile> files;
        int warning; // -1: none
    } cases[] = {
        {{{first, "a/fog_z000.tga", true}}, -1},
        {{{first, "a/smoke_z00.tga", true}, {second, "a/smoke_z01.tga", true}}, -1},
        {{{first, "a/fog.tga", true}}, 0},
        {{{second, "a/fog_z001.tga", true}}, 1},
        {{{"materials/sky.png", "a/sky.png", true}, {"materials/sky.tga", "b/sea.tga", true}}, -1}, // share sky.txt
    };
    for (const auto& [files, warning] : cases) {
        Camp camp;
        for (const char* name : {"fog_z000.tga", "fog_z001.tga", "sky.png", "sky.tga", "sky.txt"})
            camp.Write(std::string("content/village/materials/") + name, "");
        camp.Reopen();
        const Outcome outcome = TransferEach(files);
        EXPECT_TRUE(outcome.succeeded);
        // With -1 neither warning may appear, and otherwise just the one that is expected.
        for (int i = 0; i < 2; ++i)
            EXPECT_EQ(outcome.report.find(kWarnings[i]) != std::string::npos, i == warning) << outcome.report;
    }
}

// A scene with a material.
constexpr const char kCrate[] =
    "<!-- dmx encoding keyvalues2_noids 4 format model 22 -->\n\"DmElement\"\n{\n\t\"model\" \"DmeModel\"\n"
    "\t{\n\t\t\"shape\" \"DmeMaterial\"\n\t\t{\n\t\t\t\"mtlName\" \"string\" \"materials/glow.kmat\"\n"
    "\t\t}\n\t}\n}\n";

// A model whose mesh comes from a scene, which is a break piece of another one.
TEST(MoveAssets, ModelsReplaceTheNewNamesInScenes) {
    Camp camp;
    const auto write = [&](const char* name, const std::string& nodes) {
        camp.Write(std::string("content/village/models/") + name,
                   Document("modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e}",
                            "rootNode = { _class = \"RootNode\" children = [ " + nodes + " ] }\n"));
    };
    // Both models use the same scene, one as a break piece and one with a replacement for its
    // material.
    const std::string mesh = R"({ _class = "RenderMeshFile" filename = "models/crate.dmx" })";
    write("breakable.kmdl",
          R"({ _class = "BreakPieceList" children = [ { _class = "BreakPieceEmbedded" children = [ )" + mesh +
              " ] } ] }");
    write("painted.kmdl",
          R"({ _class = "RenderMeshList" children = [ )" + mesh +
              R"( ] }, { _class = "MaterialGroupList" children = [ { _class = "DefaultMaterialGroup" remaps = [
                  { from = "materials/glow.kmat" to = "materials/ember.kmat" } ] } ] })");
    camp.Write("content/village/models/crate.dmx", kCrate);
    camp.Reopen();
    // Expects a single pair with this name and compares what it leads to. A second pair left
    // behind by an earlier move would fail here.
    const auto expectRemap = [&](const std::string& from, const std::string& to) {
        const std::string painted = camp.Content("models/painted.kmdl");
        const std::regex pair("from = \"" + from + "\"\\s+to = \"([^\"]*)\"");
        const std::sregex_iterator first(painted.begin(), painted.end(), pair);
        ASSERT_EQ(std::distance(first, std::sregex_iterator()), 1) << from << '\n' << painted;
        EXPECT_EQ((*first)[1], to) << from;
    };
    const Outcome outcome = Move({"materials/glow.kmat"}, Settings(true, false));
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    // The scene can be rewritten, so it names the new place itself. The pair in the model starts
    // from the name in the scene and has to change with it.
    EXPECT_NE(camp.Content("models/crate.dmx").find("moved/glow.kmat"), std::string::npos) << outcome.report;
    expectRemap("moved/glow.kmat", "materials/ember.kmat");

    // Painted anew, then moved back.
    std::string painted = camp.Content("models/painted.kmdl");
    // The search for the ember starts at the moved glow, so it finds the goal of that pair. 20 is
    // the length of "materials/ember.kmat".
    painted.replace(painted.find("materials/ember.kmat", painted.find("moved/glow.kmat")), 20, "materials/torch.kmat");
    camp.Write("content/village/materials/torch.kmat", camp.Content("materials/ember.kmat"));
    camp.Write("content/village/models/painted.kmdl", painted);
    camp.Reopen();
    const Outcome back = Move({"moved/glow.kmat"}, Settings(true, false), "materials");
    EXPECT_TRUE(back.succeeded) << back.report;
    // The pair must keep the torch that was chosen in between and not return to the ember.
    expectRemap("materials/glow.kmat", "materials/torch.kmat");
}

TEST(MoveAssets, AMapThatIsOpenMustBeClosedFirst) {
    // Three maps that name the tent. The one in the middle will be open, so there are writable
    // referrers on both sides of it.
    const std::string map = "<!-- dmx encoding keyvalues2 4 format kmap 35 -->\n\"CMapRootElement\"\n{\n\t\"world\" "
                            "\"CMapWorld\" { \"children\" \"element_array\" [ \"CMapEntity\" { \"model\" \"string\" "
                            "\"smartprops/tent.ksmart\" } ] }\n}\n";
    Camp camp;
    for (const char* name : {"a", "b", "c"}) camp.Write("content/village/maps/" + std::string(name) + ".kmap", map);
    camp.Reopen();
    const auto before = camp.Snapshot();
    InitDataModelTier();
    CDmElement* root = nullptr;
    // Loading the map into the data model is what makes it count as open. The id is kept to close
    // it again.
    const DmFileId_t open = g_pDataModel->RestoreFromFile(
        "c:/content/village/maps/b.kmap", nullptr, "", &root, DmIdConflictPolicy_t::NewId);
    const Outcome refused = Move({"smartprops/tent.ksmart"}, Settings(true, false));
    EXPECT_FALSE(refused.succeeded);
    EXPECT_NE(refused.report.find("==>b.kmap<br>"), std::string::npos) << refused.report;
    EXPECT_NE(refused.report.find("The file is open in an editor. Close it and try again."), std::string::npos);
    EXPECT_EQ(refused.report.find("==>a.kmap<br>"), std::string::npos) << "it could be changed";
    // The maps a and c could be changed, but they may not be while b can't.
    EXPECT_EQ(camp.Snapshot(), before);
    // A copy reads the open map and writes to another file, so it isn't refused.
    EXPECT_TRUE(Transfer({"maps/b.kmap"}, Settings(true, false), "copied", false).succeeded)
        << "nobody has the copy open";
    CopyRenameBatch_t overwriting = Settings(true, false);
    overwriting.bOverwrite = true;
    // Here the open map would be replaced, and overwriting being on doesn't help.
    EXPECT_FALSE(Transfer({"maps/a.kmap>maps/b.kmap"}, overwriting, "", false).succeeded);
    EXPECT_EQ(camp.Content("maps/b.kmap"), map);

    g_pDataModel->RemoveFileId(open);
    const Outcome outcome = Move({"smartprops/tent.ksmart"}, Settings(true, false));
    EXPECT_TRUE(outcome.succeeded) << outcome.report;
    for (const char* name : {"a", "b", "c"})
        EXPECT_NE(camp.Content("maps/" + std::string(name) + ".kmap").find("moved/tent.ksmart"), std::string::npos);
}

// The next save of one would write what it has in memory.
TEST(MoveAssets, ModelsAndGraphsThatAreOpenMustBeClosedFirst) {
    // Makes a model with one mesh from the given scene. For the test it matters only which file it
    // names.
    const auto document = [](const char* scene) {
        return Document(
            "modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e}",
            std::string("rootNode = { _class = \"RootNode\" children = [ { _class = \"RenderMeshList\" children = "
                        "[ { _class = \"RenderMeshFile\" filename = \"") +
                scene + "\" } ] } ] }\n");
    };
    Camp camp;
    for (const char* name : {"lid.ma", "pot.kmdl", "pan.kmdl"})
        camp.Write(std::string("content/village/models/") + name, document("models/none.ma"));
    camp.Write("content/village/models/crate.dmx", kCrate);
    const CAnimGraphDoc_SubGraph walk;
    // The graph has to be a real file, since it is loaded from there further down.
    ASSERT_TRUE(SaveAnimGraphFile(&walk, "c:/content/village/models/walk.ksubgrph"));
    camp.Reopen();
    // Other tests of the process may have done this already.
    if (!IsModelDocLibInitialized()) InitModelDocLib();
    const auto before = camp.Snapshot();
    CopyRenameBatch_t overwriting = Settings(true, false);
    overwriting.bOverwrite = true;
    const auto expectRefusal = [&](const Outcome& outcome, const char* reason) {
        EXPECT_FALSE(outcome.succeeded);
        EXPECT_NE(outcome.report.find(reason), std::string::npos) << outcome.report;
        EXPECT_EQ(camp.Snapshot(), before);
    };
    {
        // The model counts as open for as long as this object lives, so the block decides when it
        // is closed.
        CModelDoc model;
        ASSERT_TRUE(model.LoadFromFile("c:/content/village/models/pot.kmdl"));
        expectRefusal(Move({"models/pot.kmdl"}, Settings(true, false)), "The file is open in an editor");
        expectRefusal(Transfer({"models/pan.kmdl>models/pot.kmdl"}, overwriting, "", false),
                      "The file is open in an editor");
        // On disk the pot still names none.ma. The refusal can come only from what the open
        // document has in memory.
        ASSERT_TRUE(model.LoadFromText(document("models/lid.ma")));
        expectRefusal(Move({"models/lid.ma"}, Settings(true, false)), "open in an editor names this file");
        // Neither file is named directly. The material comes through the scene crate.dmx, and the
        // particles are written as "particles/lamp" in an event, without their extension.
        ASSERT_TRUE(model.LoadFromText(Document("modeldoc32:version{c5dcef98-b629-46ab-88e3-a17c005c935e}",
                                                R"(rootNode = { _class = "RootNode" children = [
                   { _class = "RenderMeshList" children = [ { _class = "RenderMeshFile" filename = "models/crate.dmx" } ] },
                   { _class = "AnimationList" children = [ { _class = "AnimFile" name = "burn" children = [
                       { _class = "AnimEvent" event_class = "AE_CL_CREATE_PARTICLE_EFFECT"
                         event_keys = { effect_name = resource_name:"particles/lamp" } } ] } ] } ] })")));
        for (const char* used : {"materials/glow.kmat", "particles/lamp.kpcf"})
            expectRefusal(Move({used}, Settings(true, false)), "open in an editor names this file");
        // This graph has never been saved, so there is no file that could tell of the reference.
        const std::unique_ptr<CAnimGraphDoc_Graph> graph = CreateAnimGraphDoc();
        graph->m_modelName = "models/pan.kmdl";
        expectRefusal(Move({"models/pan.kmdl"}, Settings(true, false)), "open in an editor names this file");
    }
    {
        CUtlVector<CUtlString> errors;
        // Held until the end of the block, which keeps the graph open during the move.
        const auto graph = LoadAnimGraphByName("c:/content/village/models/walk.ksubgrph", true, errors);
        expectRefusal(Move({"models/walk.ksubgrph"}, Settings(true, false)), "The file is open in an editor");
    }
    // The same files move without trouble once nothing has them open.
    EXPECT_TRUE(
        Move({"models/pot.kmdl", "models/pan.kmdl", "models/lid.ma", "models/walk.ksubgrph"}, Settings(true, false))
            .succeeded);
}

// --- The batch for particle systems ---

TEST(CopyFixupAndCompile, FilesOutsideFollowAMoveToo) {
    const Camp camp;
    CopyRenameBatch_t batch = Settings(true, false);
    // The entry is filled in through this reference, which another entry added to the batch could
    // make invalid.
    CopyRenameFileBase_t& sparks = batch.entries.emplace_back();
    sparks.sourceName = "particles/sparks.kpcf";
    sparks.destinationName = "moved/sparks.kpcf";
    sparks.sourcePath = "c:/content/village/" + sparks.sourceName;
    sparks.destinationPath = "c:/content/village/" + sparks.destinationName;
    sparks.bMove = true;
    CBufferString report;
    CopyRenameResult_t result;
    result.report = &report;
    // The fire isn't in the batch and still has to be rewritten, since it names the sparks.
    CopyFixupAndCompile(batch, result);
    EXPECT_TRUE(result.bSuccess) << report;
    EXPECT_NE(camp.Content("particles/fire.kpcf").find("moved/sparks.kpcf"), std::string::npos);
}

} // namespace
