#pragma once
// All model instances. Those of a model whose file is loaded again are made anew, and so are graphs. One thread makes,
// changes and ends them.

class CBaseToolsModelInstance;
struct ResourceBinding_t;

class CModelInstanceManager {
public:
    static void Add(CBaseToolsModelInstance& instance);
    static void Remove(CBaseToolsModelInstance& instance);
    static void Reload(ResourceBinding_t* model);
    static void ShowAttachedModel(const char* name); // which others have missed
    static void ReloadAnimGraph(const char* name);
};
