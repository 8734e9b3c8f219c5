#pragma once
// A kind of file for the tests: data definitions are lists of references here, one a line. "?" before a name makes it
// optional, and "+" an additional file. A file that contains "broken" can't be read. One whose name begins with "doc"
// is a document that the main thread has to read again.

#include "copyrename/loadcontext.h"

#include <atomic>

// How many files were listed so far.
extern std::atomic<int> g_nFilesListed;
// Called by the worker that lists a file, with how many there were before.
extern std::function<void(int)> g_OnFileListed;

// False takes away the library that they need.
extern bool g_bListsCanBeRewritten;

void FinishLoading(CCopyRename_LoadContext& context);

// "a.kdata b.kdata "
std::string Names(const auto& handlers) {
    std::string names;
    for (const CCopyRename_Base* handler : handlers) names += handler->m_sFileName + ' ';
    return names;
}
