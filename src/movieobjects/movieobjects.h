#pragma once
// All element classes of movie objects: scenes, models, meshes, clips, operators and what belongs to them.

struct ClassList;

extern const ClassList g_MovieObjectClasses; // for g_pDataModel->AddElementClasses
