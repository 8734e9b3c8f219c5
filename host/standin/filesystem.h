#pragma once
// The workspace's files. Everything that changes a file is entered in the host's journal.

#include "iface/filesystem.h"

#include <memory>

class StandInHost;

std::shared_ptr<IFileSystem> MakeFileSystem(StandInHost& host);
