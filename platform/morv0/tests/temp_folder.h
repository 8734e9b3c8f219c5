/*
 * Gives each test a folder of its own on disk, with helpers to write and read files in it.
 */
#pragma once
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>

// An empty folder that goes away with the test.
struct TempFolder {
    std::string path = [] {
        // mkdtemp overwrites the six X in place, so it needs a writable buffer.
        std::string name = std::filesystem::temp_directory_path() / "morv0-XXXXXX";
        return std::string(mkdtemp(name.data()));
    }();
    ~TempFolder() { std::filesystem::remove_all(path); }

    void Put(const std::string& name, const std::string& text) const {
        // Creates missing parent folders, so a name may contain slashes.
        std::filesystem::create_directories(std::filesystem::path(path + '/' + name).parent_path());
        std::ofstream(path + '/' + name) << text;
    }
    std::string Get(const std::string& name) const {
        // A file that cannot be opened reads as empty text.
        std::ifstream file(path + '/' + name);
        return {std::istreambuf_iterator<char>(file), {}};
    }
};
