#pragma once
// Makes simple models: props put together from boxes.

#include <span>
#include <string>

struct PropBox {
    const char* material;  // without folder and extension: "plaster"
    float low[3], high[3]; // two opposite corners; z points up, units are inches
    float top = 1;         // the width of the top as a part of the bottom's: 0.05 makes a gable roof
};

struct Prop {
    const char* name;
    std::span<const PropBox> boxes;
    bool isLoose = false;           // it can fall
    const char* folder = "village"; // of the model, and of its materials
};

// As an element, for documents that hold meshes.
std::string PropMesh(const Prop& prop);
// The scene file that an artist would export, and the model that refers to it. They belong beside each other, in
// models/<folder>.
std::string PropScene(const Prop& prop);
std::string PropModel(const Prop& prop);
