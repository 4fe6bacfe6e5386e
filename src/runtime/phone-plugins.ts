/*
 * Reaches the native plugins through the host's `Capacitor` global, looking them up anew at each
 * use. A missing plugin makes `callPhone` reject, while `followPhone` just never calls its
 * handler.
 */
import { isRecord } from '../lib/is-record'
import { readHostGlobal } from './host-globals'

// The phone shell lends the page its plugins: what a browser would not let it do.

type Plugin = {
  [method: string]: (options?: object) => Promise<unknown>
}
type Listening = { remove(): Promise<void> }

function findPlugin(name: string): Plugin | null {
  const capacitor = readHostGlobal('Capacitor')
  const plugins = isRecord(capacitor) && isRecord(capacitor.Plugins) ? capacitor.Plugins : {}
  return isRecord(plugins[name]) ? (plugins[name] as Plugin) : null
}

export function isAndroid(): boolean {
  const capacitor = readHostGlobal('Capacitor')
  return isRecord(capacitor) && typeof capacitor.getPlatform === 'function' && capacitor.getPlatform() === 'android'
}

/** Rejects where the plugin is missing or fails. */
export async function callPhone(plugin: string, method: string, options?: object): Promise<unknown> {
  const run = findPlugin(plugin)?.[method]
  if (!run) throw new Error(`This phone has no "${plugin}.${method}"`)
  return run(options)
}

/** Answers how to stop. */
export function followPhone<Payload>(plugin: string, event: string, handler: (payload: Payload) => void): () => void {
  const listen = findPlugin(plugin)?.addListener as ((event: string, handler: unknown) => Promise<Listening>) | undefined
  // Registering and removing are both asynchronous, so events may still arrive after the stop. The
  // flag silences them at once.
  let isStopped = false
  // A failed registration becomes null, which leaves nothing to remove and no unhandled rejection.
  const listening = listen?.(event, (payload: Payload) => !isStopped && handler(payload)).catch(() => null)
  return () => {
    isStopped = true
    void listening?.then((held) => held?.remove())
  }
}
