// Local storage without detours: what is written is there at once, also while the page goes away. Nothing here throws.

function storage(): Storage | null {
  try {
    return globalThis.window?.localStorage ?? null
  } catch {
    return null
  }
}

export function readText(key: string): string | null {
  try {
    return storage()?.getItem(key) ?? null
  } catch {
    return null
  }
}

/** What is stored under the key, if it is JSON. */
export function readJson(key: string): unknown {
  const text = readText(key)
  if (text === null) return undefined
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

/** Answers whether the browser took it. */
export function writeText(key: string, text: string): boolean {
  try {
    const target = storage()
    target?.setItem(key, text)
    return target !== null
  } catch {
    return false
  }
}

export function removeText(key: string): void {
  try {
    storage()?.removeItem(key)
  } catch {
    // It stays.
  }
}

export function storedKeys(prefix: string): string[] {
  try {
    const target = storage()
    const keys = Array.from({ length: target?.length ?? 0 }, (_, index) => target?.key(index) ?? '')
    return keys.filter((key) => key.startsWith(prefix))
  } catch {
    return []
  }
}
