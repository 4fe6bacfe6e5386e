// First: before any schema is made.
import './plain-schemas'
import { bootstrapRuntimeApis, waitForInitialReconnect } from '../runtime/bootstrap'
import { writeHostGlobal } from '../runtime/host-globals'
import { restoreLastingTexts } from '../runtime/lasting-texts'
import { takeUpLeftTab } from '../runtime/left-tab'
import { isMiniChatWindow, isPhoneShell } from '../runtime/platform'
import { reloadOnSurfaceChange, resolveAndStoreSurface } from '../runtime/surface'
import { noteMissedFiles } from '../ui/missed-files'
import { untilNothingIsTyped } from '../ui/typed-text'
import { loadHostStandIn, loadViewStandIns } from './hosts/stand-in'
import { reloadWhenOutdated } from './outdated-page'
import { scheduleServiceWorkerRegistration } from './service-worker'

/** Everything the main page does before its application takes over. */
async function start(): Promise<void> {
  const restored = restoreLastingTexts()
  await loadHostStandIn()
  const surface = resolveAndStoreSurface()
  const apis = bootstrapRuntimeApis()
  writeHostGlobal('__MORVALEN_RUNTIME_APIS__', apis)
  reloadOnSurfaceChange(untilNothingIsTyped)
  if (surface === 'desktop' || isPhoneShell() || isMiniChatWindow()) await findServer()
  // Stores read their texts while they are loaded.
  await restored
  if (isMiniChatWindow()) return (await import('./mini-chat')).startMiniChat(apis)
  takeUpLeftTab()
  // The server answers while the browser reads the views.
  const { begin } = await import('./begin')
  begin(apis)
  const { mountApplication } = await import('./application')
  await loadViewStandIns()
  await mountApplication(apis)
}

/** In milliseconds. After these an empty page looks as if nothing happened. */
const unnoticed = 300

async function findServer(): Promise<void> {
  const found = waitForInitialReconnect()
  const timer = setTimeout(
    () => void import('../app/start-up/splash/connecting').then((module) => module.showConnecting(found)).catch(() => {}),
    unnoticed,
  )
  await found
  clearTimeout(timer)
}

noteMissedFiles()
reloadWhenOutdated()
void start().finally(scheduleServiceWorkerRegistration)
