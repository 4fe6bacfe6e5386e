import { urlTokenParameter } from '../contract/url-token'
import { readRefusal } from './call-server'
import { runtimeState } from './endpoint-state'
import { isVSCodeWebView } from './platform'
import { runtimeFetch } from './request'
import { registerRuntimeReset } from './switch-reset'

// Pictures, players and fonts load their files themselves, and can neither go through the relay nor send headers along, nor reach the
// server from within an editor. There the application fetches the file, and they get it from the browser's memory.

const mostBytes = 256 * 1024 * 1024

type Held = { url: Promise<string>; size: number }
/** By address, the one used last at the end. */
const held = new Map<string, Held>()

export function canElementsLoad(): boolean {
  const { relayTunnel, headers } = runtimeState()
  return relayTunnel === null && Object.keys(headers).length === 0 && !isVSCodeWebView()
}

/** The address under which an element finds what the server has at `address`. Rejects when it can't be fetched. */
export async function loadableAddress(address: string): Promise<string> {
  return canElementsLoad() ? address : fetchedAddress(address)
}

/** As above, but the application always fetches the file itself, and so learns why that fails. */
export async function fetchedAddress(address: string): Promise<string> {
  const url = new URL(address, globalThis.location?.href)
  // Another signature leads to the same file.
  url.searchParams.delete(urlTokenParameter)
  // A server may lie in a folder of its host, which the path alone would name twice.
  const path = URL.canParse(address) ? url.href : url.pathname + url.search
  const known = held.get(path) ?? fetchFile(path)
  held.delete(path)
  held.set(path, known)
  return known.url
}

function fetchFile(path: string): Held {
  const file: Held = { url: Promise.resolve(''), size: 0 }
  file.url = runtimeFetch(path).then(async (answer) => {
    if (!answer.ok) throw await readRefusal(answer)
    const content = await answer.blob()
    file.size = content.size
    makeRoom()
    return URL.createObjectURL(content)
  })
  file.url.catch(() => held.get(path) === file && held.delete(path))
  return file
}

function makeRoom(): void {
  let size = [...held.values()].reduce((sum, file) => sum + file.size, 0)
  for (const [path, file] of [...held].slice(0, -1)) {
    if (size <= mostBytes) return
    size -= file.size
    forget(path)
  }
}

function forget(path: string): void {
  held.get(path)?.url.then(
    (url) => URL.revokeObjectURL(url),
    () => {},
  )
  held.delete(path)
}

registerRuntimeReset('caches', () => [...held.keys()].forEach(forget))
