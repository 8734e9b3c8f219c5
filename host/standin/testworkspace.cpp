/*
 * Builds a throwaway folder on disk and keeps a host open on it as long as the object lives. The
 * constructor writes the files, and the depot if one is wanted, before it opens the host, so that
 * they are there at its start. A failure to create the folder or the depot or to open the host is
 * thrown with its reason.
 */
#include "standin/testworkspace.h"

#include "standin/p4.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace fs = std::filesystem;

TestWorkspace::TestWorkspace(std::initializer_list<File> files, bool withDepot, const StandInOptions& options) {
    m_Folder = (fs::temp_directory_path() / "workspace-XXXXXX").string();
    // mkdtemp replaces the X's in place, so m_Folder holds the real name from here on.
    if (!mkdtemp(m_Folder.data())) throw std::runtime_error("Can't create " + m_Folder);
    for (const char* root : {"content", "game"}) fs::create_directory(m_Folder + '/' + root);
    for (const auto& [path, content] : files) Write(path, content);
    CUtlString error;
    if (withDepot && !CreateDepot(m_Folder, &error)) throw std::runtime_error(error);
    Reopen(options);
}

TestWorkspace::~TestWorkspace() {
    // The host goes first, while its files still exist.
    m_pHost.reset();
    std::error_code ignored;
    fs::remove_all(m_Folder, ignored);
    fs::remove_all(m_Folder + ".depot", ignored);
}

void TestWorkspace::Reopen(const StandInOptions& options) {
    // The old host is gone before the new one opens the folder, so a reference from an earlier
    // Host() is dead afterwards.
    m_pHost.reset();
    CUtlString error;
    m_pHost = StandInHost::Open(m_Folder, options, &error);
    if (!m_pHost) throw std::runtime_error(error);
    m_pHost->FillGlobals();
}

std::string TestWorkspace::NativePath(std::string_view path) const { return m_Folder + '/' + std::string(path); }

std::string TestWorkspace::Read(std::string_view path) const {
    std::ifstream file(NativePath(path), std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

void TestWorkspace::Write(std::string_view path, std::string_view content) const {
    const std::string native = NativePath(path);
    fs::create_directories(fs::path(native).parent_path());
    std::ofstream(native, std::ios::binary) << content;
}
