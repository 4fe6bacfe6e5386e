import { bootstrapRuntimeApis, waitForInitialReconnect } from '../runtime/bootstrap'
import { writeHostGlobal } from '../runtime/host-globals'
import { reloadOnSurfaceChange, resolveAndStoreSurface } from '../runtime/surface'
import { loadHostStandIn, loadViewStandIns } from './hosts/stand-in'
import { scheduleServiceWorkerRegistration } from './service-worker'

/** Everything the main page does before its application takes over. */
async function start(): Promise<void> {
  await loadHostStandIn()
  const surface = resolveAndStoreSurface()
  const apis = bootstrapRuntimeApis()
  writeHostGlobal('__MORVALEN_RUNTIME_APIS__', apis)
  reloadOnSurfaceChange()
  if (surface === 'desktop') await waitForInitialReconnect()
  const { mountApplication } = await import('./application')
  await loadViewStandIns()
  await mountApplication(apis)
}

void start()
scheduleServiceWorkerRegistration()
