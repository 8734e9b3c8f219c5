#pragma once
// Old documents as text, and what they become.
//
//     Document(R"(Lamp { size int 1 color color "1 2 3 4" next element #1 } Lamp { id elementid #1 })")
//
// This is a text document without the quotation marks that words don't need. White space doesn't count, and "#1"
// stands for an element's id. Elements that the update made have letters: "#a".

#include "datamodel/element.h"

#include <gtest/gtest.h>
#include <string>

class Document {
public:
    explicit Document(const std::string& text);
    // A file of another kind, as it stands.
    Document(const std::string& text, const char* encoding, const char* file = "z:/old.txt");
    Document(const Document&) = delete;
    ~Document();

    CDmElement* Root() const { return m_pRoot; }   // null when it couldn't be read
    std::string Text() const;                      // normalised
    std::string Write(const char* encoding) const; // "" when it can't be written

private:
    DmFileId_t m_File;
    CDmElement* m_pRoot = nullptr;
};

std::string Normalized(const std::string& text);

// What a step makes of a document.
void ExpectUpdate(DmUpdateStep_t step, const std::string& before, const std::string& after);

struct UpdateCase {
    int version; // that the step begins with
    const char *before, *after;
};
void ExpectUpdates(std::span<const DmUpdateStep_t> steps, std::span<const UpdateCase> cases);
