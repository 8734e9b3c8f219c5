#pragma once
// The host's services, as everybody in a module reaches them. They are filled while the module is connected. Even then,
// all but the file system and the asset system may be null. A library and the program that loads it have their own.

class IAnimationSystem;
class IAnimationSystemUtils;
class IApplication;
class IAssetBrowserSystem;
class IAssetPreviewSystem;
class IAssetSystem;
class IEngineCVar;
class IFileSystem;
class IHelpSystem;
class IMaterialSystem2;
class IMeshSystem;
class IModelDocUtils;
class IP4;
class IParticleSystemMgr;
class IPhysics2Interface;
class IProcessUtils;
class IPulseSystem;
class IRenderDevice;
class IResourceCompilerSystem;
class IResourceHandleUtils;
class IResourceManifestRegistry;
class IResourceSystem;
class ISceneSystem;
class ISchemaSystem;
class IToolFramework2;
class IToolService;
class IWorldRendererMgr;

inline IAnimationSystem* g_pAnimationSystem = nullptr;               // null: the host plays no animations
inline IAnimationSystemUtils* g_pAnimationSystemUtils = nullptr;     // null: the host poses no models
inline IApplication* g_pApplication = nullptr;                       // null: the host has no settings of its game
inline IAssetBrowserSystem* g_pAssetBrowserSystem = nullptr;         // null: the host shows no assets to choose from
inline IAssetPreviewSystem* g_pAssetPreviewSystem = nullptr;         // null: the host shows no previews
inline IAssetSystem* g_pAssetSystem = nullptr;                       // never null
inline IEngineCVar* g_pCVar = nullptr;                               // null: the host has no console
inline IFileSystem* g_pFullFileSystem = nullptr;                     // never null
inline IHelpSystem* g_pHelpSystem = nullptr;                         // null: the host shows no help
inline IMaterialSystem2* g_pMaterialSystem2 = nullptr;               // null: the host has none
inline IMeshSystem* g_pMeshSystem = nullptr;                         // null: the host draws no models
inline IModelDocUtils* g_pModelDocUtils = nullptr;                   // null: the host has none
inline IP4* g_pP4 = nullptr;                                         // null: there is no version control
inline IParticleSystemMgr* g_pParticleSystemMgr = nullptr;           // null: the host has no particles
inline IPhysics2Interface* g_pPhysics = nullptr;                     // null: the host has none
inline IProcessUtils* g_pProcessUtils = nullptr;                     // null: the host starts no tools
inline IPulseSystem* g_pPulseSystem = nullptr;                       // null: the host runs no Pulse graphs
inline IRenderDevice* g_pRenderDevice = nullptr;                     // null: the host draws nothing
inline IResourceCompilerSystem* g_pResourceCompilerSystem = nullptr; // null: nothing is compiled
inline IResourceHandleUtils* g_pResourceHandleUtils = nullptr;       // null: the host loads no resources
inline IResourceManifestRegistry* g_pResourceManifestRegistry = nullptr; // null: nobody asks for manifests
inline IResourceSystem* g_pResourceSystem = nullptr;                     // null: the host loads no resources
inline ISceneSystem* g_pSceneSystem = nullptr;                           // null: the host draws nothing
inline ISchemaSystem* g_pSchemaSystem = nullptr;                         // null: nobody asks for our classes
inline IToolFramework2* g_pToolFramework = nullptr;                      // null: the host has no other editors
inline IToolService* g_pToolService = nullptr;                           // null: no game is running
inline IWorldRendererMgr* g_pWorldRendererMgr = nullptr;                 // null: the host draws no grass
