import { createOnigurumaEngine } from 'shiki/engine/oniguruma'
import engineAddress from 'shiki/onig.wasm?url'
import { createHighlightService } from './highlight-service'

const receive = createHighlightService(loadEngine, (answer) => self.postMessage(answer))

self.onmessage = ({ data }: MessageEvent<Parameters<typeof receive>[0]>) => receive(data)

/**
 * Fetched first, because the engine remembers a failed start for good. Its address is relative to this script, which may run
 * from an object that has no place of its own.
 */
async function loadEngine() {
  const response = await fetch(new URL(engineAddress, import.meta.url))
  if (!response.ok) throw new Error(`The engine of the highlighter was answered with status ${response.status}.`)
  return createOnigurumaEngine(await response.arrayBuffer())
}
