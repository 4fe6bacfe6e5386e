import { parseJson } from '../lib/parse-json'
// The browser's storage without detours: what is written is there at once, also while the page goes away. Nothing here throws.

/** All windows share local storage. Session storage is the tab's own, over reloads and crashes too. */
type Kind = 'localStorage' | 'sessionStorage'

function storage(kind: Kind = 'localStorage'): Storage | null {
  try {
    return globalThis.window?.[kind] ?? null
  } catch {
    return null
  }
}

const writeListeners = new Set<(key: string) => void>()

/** Called with each key of local storage that this window has written or removed. */
export function onTextWritten(listener: (key: string) => void): void {
  writeListeners.add(listener)
}

/** For those who write past the functions below. */
export function tellTextWritten(key: string): void {
  for (const listener of writeListeners) listener(key)
}

export function readText(key: string, kind?: Kind): string | null {
  try {
    return storage(kind)?.getItem(key) ?? null
  } catch {
    return null
  }
}

/** What is stored under the key, if it is JSON. */
export function readJson(key: string, kind?: Kind): unknown {
  return parseJson(readText(key, kind) ?? '')
}

/** Answers whether the browser took it. */
export function writeText(key: string, text: string, kind?: Kind): boolean {
  try {
    const target = storage(kind)
    target?.setItem(key, text)
    if (kind !== 'sessionStorage') tellTextWritten(key)
    return target !== null
  } catch {
    return false
  }
}

export function removeText(key: string, kind?: Kind): void {
  try {
    storage(kind)?.removeItem(key)
    if (kind !== 'sessionStorage') tellTextWritten(key)
  } catch {
    // The entry stays.
  }
}

export function storedKeys(prefix: string, kind?: Kind): string[] {
  try {
    const target = storage(kind)
    const keys = Array.from({ length: target?.length ?? 0 }, (_, index) => target?.key(index) ?? '')
    return keys.filter((key) => key.startsWith(prefix))
  } catch {
    return []
  }
}
