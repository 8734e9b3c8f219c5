#pragma once
// Copies and moves assets without a window.

#include "app/command.h"

#include <string>
#include <string_view>

class IShiftwellSystem;
class StandInHost;

// Prints the report. False with one line of explanation when nothing could be begun, or with none when the report
// holds errors.
bool RunBatch(const StandInHost& host, IShiftwellSystem& system, const Command& command, std::string* error);

// A report, which is HTML, as text for a terminal.
std::string PlainText(std::string_view html);
