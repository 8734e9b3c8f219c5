/*
 * Gives tests of CMapSmartProp a map in which models are fixed boxes and prop.ksmart holds
 * whatever text the test writes. File and Children build that text, Write stores it and reports
 * the change, and Make adds a node that refers to it. The fixture is itself the model factory
 * while it lives, so CreateModel can count what gets loaded. Places turns the resulting views into
 * one string to compare.
 */
#pragma once
// A map with smart props of the file prop.ksmart, whose models are boxes.

#include "iface/assetsystem.h"
#include "mapdoc/entitymodels/tests/quietmodel.h"
#include "mapdoc/hittest.h"
#include "mapdoc/smartprops/smartprop.h"
#include "mapdoc/tests/testmap.h"
#include "movieobjects/movieobjects.h"
#include "smartprops/tests/testprop.h"

#include <gmock/gmock.h>

struct TestModel final : QuietModel {
    using QuietModel::QuietModel;
    AABB_t GetBounds() const override { return {{-1, -1, 0}, {1, 1, 4}}; }
    std::vector<CUtlString> GetMaterialGroupNames() const override { return {"Default", "red", ""}; }
    void SetTransform(const Vector& place, const QAngle&, const Vector&) override { origin = place; }
    void SetTint(const Color& color) override { tint = color; }
    void HitTest(CHitTestQuery& query, void* owner) override {
        // Only the place moves the box, as SetTransform drops rotation and scale: at (10, 0, 0) it
        // reaches from (9, -1, 0) to (11, 1, 4).
        query.HitTestBox({origin - Vector(1, 1, 0), origin + Vector(1, 1, 4)}, owner);
    }
    Vector origin;
    Color tint{0, 0, 0, 0};
};

inline std::string File(const std::string& members) {
    return "<!-- kv3 encoding:text:version{e21c7f3c-8a33-41c5-9977-a76d3a32aa0d} "
           "format:smartprop2:version{4dddb66e-c6ed-4bd0-a4ef-afb45a02acc2} -->\n{ " +
           members + " }\n";
}
inline std::string Children(const std::string& children) { return File("m_Children = [" + children + "]"); }

struct SmartPropTest : MapDocTest, IMapModelFactory {
    SmartPropTest() {
        // The classes go into global registries, so a static does this once per process, however
        // many tests construct the fixture.
        static const bool isFirst = [] {
            g_pDataModel->AddElementClasses(g_MovieObjectClasses);
            RegisterClasses(g_SmartPropClasses);
            return true;
        }();
        (void)isFirst;
        g_pMapModelFactory = this;
    }
    ~SmartPropTest() override { g_pMapModelFactory = nullptr; }
    std::unique_ptr<IMapModelInstance> CreateModel(const char* name, CMapNode&, uint32_t, const char*) override {
        ++loadedModels;
        return std::make_unique<TestModel>(name);
    }
    void Write(const std::string& text) {
        m_Workspace.Write("content/village/prop.ksmart", text);
        g_pAssetSystem->NotifyPathChanged("c:/content/village/prop.ksmart");
    }
    CMapSmartProp* Make(CMapNode* parent = nullptr) {
        auto* prop = m_Map.CreateNode<CMapSmartProp>("prop", parent);
        prop->SetPropertyValue("smartPropFilename", "prop.ksmart");
        return prop;
    }
    std::string Places(const CMapSmartProp& prop) { // of all views
        std::string text;
        for (const SmartPropView_t& view : prop.GetViews()) {
            // The separator needs text before it, so views without instances at the front leave no
            // trace.
            if (!text.empty()) text += " | ";
            for (const SmartPropOutputInstance_t& part : view.result.GetInstances())
                text +=
                    K_FileBase(view.result.GetInstanceModel(part).Get()) + " " + Text(part.transform.position) + ";";
        }
        return text;
    }

    // Open for the whole test, so that its changes have an undo scope; as a member here it closes
    // before the base's map is destroyed.
    std::optional<CUndoScope> undo{std::in_place, "Test"};
    int loadedModels = 0;
};
