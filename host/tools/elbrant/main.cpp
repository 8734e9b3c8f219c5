// elbrant: brings element documents up to date.
//
//     elbrant -i FILE [-ie ENCODING] -o FILE [-oe ENCODING] [-of FORMAT] [-ids SOURCE]
//
// reads a document of any version and writes it in the current one, as binary if nothing else is asked for. The
// encoding that it comes in is needed only where the document doesn't begin with it. The ids of what is new follow from
// SOURCE, which is an id itself, or else from the file's name.
//
// The library starts this tool for older documents, since updates know elements by their attributes alone: here every
// element is a plain one, whatever classes there are.

#include "datamodel/derivedids.h"
#include "datamodel/element.h"
#include "formatupdaters/datamodeltier.h"
#include "morv0/commandline.h"
#include "morv0/files.h"
#include "morv0/hash.h"
#include "morv0/text.h"
#include "standin/host.h"

#include <cstdio>
#include <unistd.h>

static int Fail(const std::string& message) {
    std::fprintf(stderr, "elbrant: %s\n", message.c_str());
    return 1;
}

static std::string Argument(const char* name) { return CommandLine().ParmValue(name); }

// People may name files as their shell does.
static std::string FileArgument(const char* name) {
    const std::string path = Argument(name);
    return path.empty() || K_IsAbsolutePath(path) ? path : FromNativePath(path);
}

int main() {
    const std::string input = FileArgument("-i"), output = FileArgument("-o");
    if (input.empty() || output.empty()) {
        std::fputs("elbrant -i FILE [-ie ENCODING] -o FILE [-oe ENCODING] [-of FORMAT] [-ids SOURCE]\n", stderr);
        return 2;
    }
    dup2(STDOUT_FILENO, STDERR_FILENO); // who starts the tool reads one of them

    // Documents may name others of the workspace that our caller has open.
    CUtlString error;
    const std::string workspace = ToNativePath("c:/");
    const std::unique_ptr<StandInHost> host = StandInHost::Open(workspace.empty() ? "." : workspace, {}, &error);
    if (!host) return Fail(error);
    host->FillGlobals();
    if (!ConnectDataModelTier(&StandInHost::CreateInterface) || InitDataModelTier() != 1) return 1;
    g_pDataModel->SetUndoEnabled(false);
    g_pDataModel->SetDefaultFactoryForAllTypes(true);

    // Two people who open the same old document must not get different ids for what is new in it.
    DmElementId_t source;
    if (!UniqueIdFromString(&source, Argument("-ids"))) source = {MD5(input)};
    const CDmDerivedIds ids(source);
    CDmElement* root;
    const DmFileId_t file =
        g_pDataModel->RestoreFromFile(input, nullptr, Argument("-ie"), &root, DmIdConflictPolicy_t::NewId);
    if (!file) return Fail("can't read " + input);
    std::string format = Argument("-of"), encoding = Argument("-oe");
    if (format.empty()) format = g_pDataModel->GetFileFormat(file);
    if (encoding.empty()) encoding = "binary";
    if (!g_pDataModel->SaveToFile(output, nullptr, encoding, format, root)) return Fail("can't write " + output);
    std::fflush(nullptr);
    _exit(0); // the document needn't be taken apart first
}
