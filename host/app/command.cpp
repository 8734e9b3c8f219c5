/*
 * Sorts the arguments into options, which may stand anywhere, and words, whose meaning depends on
 * their position: the folder, the operation, the names and the destination. Only the form is
 * checked here; whether the folder and the assets exist shows when the command is carried out. A
 * caller must look at error before kind, since kind is set, or still Help, when something is
 * wrong.
 */
#include "app/command.h"

// Written by hand, so an option added to ParseCommand must be added here too.
const char* const kUsage =
    "shiftwell-host ROOT                              open the workspace in a window\n"
    "shiftwell-host ROOT copy|move NAME... DESTINATION\n"
    "                                                 copy or move assets; the destination is a folder below the\n"
    "                                                 content, or the new name of a single asset\n"
    "    --preview      only report what would be done\n"
    "    --no-vc        leave version control alone\n"
    "    --overwrite    replace existing files\n"
    "shiftwell-host --sample ROOT                     write a sample workspace to a new folder, and put it under\n"
    "                                                 version control in ROOT.depot\n"
    "-noreadonlyassets                                lets the tools change every mod\n";

Command ParseCommand(std::span<const char* const> arguments) {
    Command command;
    std::vector<std::string> words;
    // Options may come before the operation, so whether they fit it can only be checked at the
    // end.
    bool sample = false, operationOptions = false;
    // A request for help returns at once and drops an error found before it: "--unknown --help"
    // prints the help.
    for (const std::string argument : arguments) {
        if (!argument.starts_with('-'))
            words.push_back(argument);
        else if (argument == "--help" || argument == "-h")
            return {};
        else if (argument == "--sample")
            sample = true;
        else if (argument == "-noreadonlyassets")
            command.readOnlyMods = false;
        else if (argument == "--preview")
            operationOptions = command.preview = true;
        else if (argument == "--overwrite")
            operationOptions = command.overwrite = true;
        else if (argument == "--no-vc")
            operationOptions = true, command.versionControl = false;
        else
            command.error = "unknown option " + argument;
    }
    if (!command.error.empty()) return command;
    if (words.empty() || words[0].empty()) {
        command.error = "which folder?";
        return command;
    }

    command.folder = words[0];
    command.kind = sample ? Command::WriteSample : Command::OpenWindow;
    // With --sample a second word is no operation; it is reported below as one folder too many.
    if (words.size() > 1 && !sample) {
        if (words[1] == "copy")
            command.kind = Command::Copy;
        else if (words[1] == "move")
            command.kind = Command::Move;
        else
            command.error = "unknown operation " + words[1];
    }
    // After an unknown operation kind is still OpenWindow, so the chain below reaches its last
    // branch, which must not replace the error already there.
    const bool operation = command.kind == Command::Copy || command.kind == Command::Move;
    // Four words are the least: ROOT move NAME DESTINATION. From "ROOT move a b props" the names
    // are a and b, and the last word is the destination.
    if (operation && words.size() < 4)
        command.error = words[1] + " needs at least one asset and a destination";
    else if (operation)
        command.names.assign(words.begin() + 2, words.end() - 1), command.destination = words.back();
    else if (sample && words.size() > 1)
        command.error = "--sample takes one folder";
    else if (operationOptions && command.error.empty())
        command.error = "only copy and move have these options";
    return command;
}
