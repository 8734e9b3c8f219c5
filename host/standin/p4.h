#pragma once
// Version control on one machine. The depot is the folder "<workspace>.depot" beside the workspace:
//
//     files.txt     the files that it knows, a path below the workspace a line
//     journal.txt   what was opened since, a line an operation; reading both gives the state
//     base/         the depot's version of the files that are opened
//
// A workspace without that folder has no version control: there is no service then.

#include "iface/p4.h"

#include <memory>
#include <string>

class StandInHost;

std::shared_ptr<IP4> MakeP4(StandInHost& host); // null without a depot

// Makes a depot that knows every file of the new workspace's content and game folders, and sets them read-only. One
// that an earlier workspace has left there goes to the trash. False with the reason when it can't be written.
bool CreateDepot(const std::string& workspaceFolder, CUtlString* error);
