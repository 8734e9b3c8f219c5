/*
 * Stands in for the engine's material and resource systems by pointing their globals at one
 * object. A test fills the materials map by name; a lookup by name then yields a binding, and the
 * binding's name leads back to the material and the values set on it. Code under test reaches all
 * this through the globals, so the host has to outlive every such call and stay at its address.
 */
#pragma once
// A host with materials, for as long as it lives.

#include "iface/globals.h"
#include "iface/materialsystem.h"
#include "iface/resourcesystem.h"
#include "mathlib/vector.h"
#include "morv0/stringtoken.h"

#include <map>
#include <string>
#include <vector>

struct TestMaterial : IMaterial2 {
    std::map<CUtlStringToken, int> ints;
    // Only the pointers are kept, so the strings must outlive the material.
    std::map<CUtlStringToken, const char*> texts;
    std::vector<const char*> inputs;
    int width = 0, height = 0;
    Vector2D mapping;

    bool GetInt(CUtlStringToken name, int32_t* value) const override {
        const auto found = ints.find(name);
        // On a miss the caller's value stays untouched.
        if (found != ints.end()) *value = found->second;
        return found != ints.end();
    }
    bool GetFloat(CUtlStringToken, float*) const override { return false; }
    bool GetVector(CUtlStringToken, Vector*) const override { return false; }
    bool GetTexture(CUtlStringToken, const ResourceBinding_t**) const override { return false; }
    const char* const* GetVertexInputs(int32_t* count) const override {
        static const char* none = "";
        *count = int32_t(inputs.size());
        // With no inputs the caller still gets a readable pointer, along with a count of 0.
        return inputs.empty() ? &none : inputs.data();
    }
    // Both sizes are written even when the result is false, and width alone decides that result.
    bool GetTextureSize(int32_t* w, int32_t* h) const override { return *w = width, *h = height, width > 0; }
    bool GetMappingSize(float* w, float* h) const override { return *w = mapping.x, *h = mapping.y, mapping.x > 0; }
    bool GetString(CUtlStringToken name, const char** value) const override {
        const auto found = texts.find(name);
        if (found != texts.end()) *value = found->second;
        return found != texts.end();
    }
};

// By names such as "materials/brick.kmat". All others can't be loaded.
struct TestMaterials final : IMaterialSystem2, IResourceSystem, IResourceHandleUtils {
    TestMaterials() {
        // The members that remember the earlier globals are initialized before this body runs, so
        // they hold the values from before the host took over.
        g_pMaterialSystem2 = this;
        g_pResourceSystem = this;
        g_pResourceHandleUtils = this;
    }
    ~TestMaterials() {
        g_pMaterialSystem2 = nullptr;
        g_pResourceSystem = resourcesBefore;
        g_pResourceHandleUtils = utilsBefore;
    }
    // Throws std::out_of_range if the material was removed after its binding was handed out.
    const IMaterial2* GetMaterial(const ResourceBinding_t* resource) override { return &materials.at(resource->name); }
    ResourceBinding_t* FindResource(const char* name) override {
        const auto found = materials.find(name);
        if (found == materials.end()) return nullptr;
        // Asking for the same name again returns the same binding, as map entries keep their
        // address when others are added.
        ResourceBinding_t& resource = resources[name];
        // Points into the key held by the materials map, so it is valid only while that entry
        // exists.
        resource.name = found->first.c_str();
        return &resource;
    }
    // Nothing is loaded on demand: a name that wasn't added to the map gives null here too.
    ResourceBinding_t* FindOrLoadResource(const char* name, const char*) override { return FindResource(name); }
    IResourceListTracker* GetResourceListTracker() override { return nullptr; }
    ResourceBinding_t* GetResourceBinding(const char* name) override { return FindResource(name); }
    ResourceStatus_t GetStatus(const ResourceBinding_t*) override { return RESOURCE_LOADED; }
    uint64_t GetResourceType(const ResourceBinding_t*) override { return 0; }
    void RegisterReference(ResourceBinding_t*, int) override {}
    void UnregisterReference(ResourceBinding_t*, int) override {}
    void ReleaseResource(ResourceBinding_t*) override {}

    IResourceSystem* const resourcesBefore = g_pResourceSystem;
    IResourceHandleUtils* const utilsBefore = g_pResourceHandleUtils;
    std::map<std::string, TestMaterial> materials;
    std::map<std::string, ResourceBinding_t> resources;
};
