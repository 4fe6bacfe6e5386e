/*
 * Runs the steps of the start that need no views, in a fixed order: the runtime's APIs are set
 * first, and initializeApp comes last, without being awaited. It is left out while the runtime key
 * is transient.
 */
import { showLastSession } from '../app/start-up/restore-session'
import { initializeApp } from '../config/loading/initialize-app'
import '../config/register'
import { type RuntimeApis, setActiveRuntimeApis } from '../runtime/apis'
import { getRuntimeKey, isTransientRuntimeKey } from '../runtime/endpoint'
import { trackDevice } from '../runtime/platform'
import { beginStart } from '../runtime/start-order'
import { installRuntimeSwitchReset } from '../runtime/switch-reset'
import '../sessions/follow-server'
import '../sessions/register'
import { initializeSharedPreferences } from '../shell/preferences/shared-preferences'
import '../theme/theme-sources'

type Beginning = { logLabel: string; showFirstChat(): void }
/**
 * Used when the caller passes no second argument. Another kind of window can bring its own label
 * and its own first chat.
 */
const mainWindow: Beginning = { logLabel: '[main]', showFirstChat: showLastSession }

/** Starts the stores and asks the server, before there are any views. */
export function begin(apis: RuntimeApis, { logLabel, showFirstChat }: Beginning = mainWindow): void {
  setActiveRuntimeApis(apis)
  installRuntimeSwitchReset()
  trackDevice()
  initializeSharedPreferences({ logLabel })
  beginStart()
  showFirstChat()
  // A phone may have no server yet.
  if (!isTransientRuntimeKey(getRuntimeKey())) void initializeApp()
}
