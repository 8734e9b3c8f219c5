/*
 * Runs three systems as one: the data model starts first, then the element framework, then the
 * serializers, and they stop in reverse. Two flags let repeated start calls return at once.
 */
#include "formatupdaters/datamodeltier.h"

#include "datamodel/datamodel.h"
#include "datamodel/framework.h"
#include "formatupdaters/formats.h"

#include <initializer_list>

static bool s_bConnected = false, s_bInitialised = false;

bool ConnectDataModelTier(CreateInterfaceFn factory) {
    // Stops at the first system that fails to connect. The flag then stays false, so a later call
    // tries all of them again.
    if (!s_bConnected)
        s_bConnected = g_pDataModel->Connect(factory) && g_pDmElementFramework->Connect(factory) &&
                       g_pDmSerializers->Connect(factory);
    return s_bConnected;
}

void DisconnectDataModelTier() {
    g_pDmSerializers->Disconnect();
    g_pDmElementFramework->Disconnect();
    g_pDataModel->Disconnect();
    s_bConnected = false;
}

int InitDataModelTier() {
    if (s_bInitialised) return 1;
    for (IAppSystem* system : std::initializer_list<IAppSystem*>{g_pDataModel, g_pDmElementFramework, g_pDmSerializers})
        if (const int result = system->Init(); result != 1) return result;
    s_bInitialised = true;
    return 1;
}

void ShutdownDataModelTier() {
    g_pDmSerializers->Shutdown();
    g_pDmElementFramework->Shutdown();
    g_pDataModel->Shutdown();
    s_bInitialised = false;
}
