import { showLastSession } from '../app/start-up/restore-session'
import { initializeApp } from '../config/initialize-app'
import '../config/register'
import { type RuntimeApis, setActiveRuntimeApis } from '../runtime/apis'
import { readHostGlobal } from '../runtime/host-globals'
import { trackDevice } from '../runtime/platform'
import { installRuntimeSwitchReset } from '../runtime/switch-reset'
import '../sessions/follow-server'
import '../sessions/register'
import { initializeSharedPreferences } from '../shell/shared-preferences'

// Runs when it is loaded, before the views are: the server answers while the browser reads those.

const apis = readHostGlobal('__MORVALEN_RUNTIME_APIS__') as RuntimeApis
setActiveRuntimeApis(apis)
installRuntimeSwitchReset()
trackDevice()
initializeSharedPreferences({ logLabel: '[main]' })
showLastSession()
// An editor's window is started by its host.
if (!apis.runtime.isVSCode) void initializeApp()
