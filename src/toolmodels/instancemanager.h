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
    static void ReloadAnimGraph(const char* name);
    // An attached model or a graph that has no file yet. It is shown or played when that is written.
    static void NoteMissing(const char* name);
    static void ShowAttachedModel(const char* name);
};
