import { isTransientRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { ensureChatDirectoriesLoaded, getChatDirectoryRoot } from './chat-directories'
import { useDirectoryStore } from './directory-store'
import { resolveHomeDirectory } from './home-directory'

let running: { runtimeKey: string; load: Promise<void> } | null = null

/** Asks the server for the user's home folder and that of the chats: a window without a folder then shows them. Never rejects. */
export function loadHomeDirectory(): Promise<void> {
  const { runtimeKey, isCurrent } = captureRuntime()
  if (isTransientRuntimeKey(runtimeKey)) return Promise.resolve()
  if (running?.runtimeKey === runtimeKey) return running.load
  const load = Promise.all([resolveHomeDirectory(), ensureChatDirectoriesLoaded().catch(() => {})]).then(([home]) => {
    if (running?.load === load) running = null
    if (isCurrent()) useDirectoryStore.getState().synchronizeHomeDirectory(home, getChatDirectoryRoot())
  })
  running = { runtimeKey, load }
  return load
}
