/*
 * Holds one `WindowSync` without any view and puts four functions on `window.bench`, to be called
 * from outside the page. `openDirectory` has to run first, because it mounts and connects the
 * `sync` whose loader the two session functions use. The times are taken inside the page, so the
 * way to and from the caller is not in them.
 */
import { bootstrapRuntimeApis } from '../src/runtime/bootstrap'
import { opencodeClient } from '../src/runtime/opencode/client'
import { WindowSync } from '../src/sync/window-sync'

// A page that holds the live copy and shows nothing of it.

bootstrapRuntimeApis()
const sync = new WindowSync()
let storeUpdates = 0

async function openDirectory(directory: string): Promise<number> {
  const started = performance.now()
  sync.mount()
  sync.connect({ sdk: opencodeClient.getSdkClient(), transport: 'ws' })
  opencodeClient.setDirectory(directory)
  sync.showDirectory(directory)
  await new Promise<void>((resolve) => {
    const stop = sync.registry.subscribeBootstrap(() => {
      if (sync.registry.getBootstrapState(directory) !== 'complete') return
      stop()
      resolve()
    })
  })
  // Subscribed only once the folder is complete, so the updates that fill it are not counted.
  sync.registry.getChild(directory)!.subscribe(() => {
    storeUpdates += 1
  })
  return performance.now() - started
}

async function openSession(directory: string, sessionID: string): Promise<number> {
  const started = performance.now()
  await sync.loader.ensure({ directory, sessionID })
  return performance.now() - started
}

async function loadWholeSession(directory: string, sessionID: string): Promise<number> {
  const started = performance.now()
  await sync.loader.loadComplete({ directory, sessionID })
  return performance.now() - started
}

/**
 * `storeUpdates` is a function because a plain number would be copied here and stay 0.
 */
const page = { openDirectory, openSession, loadWholeSession, storeUpdates: () => storeUpdates }
Object.assign(window, { bench: page })
