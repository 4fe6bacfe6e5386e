// The browser's own fetch. `installRuntimeFetchPatch` puts a wrapper in its place; what must reach exactly the
// address it names, with nothing added, sends through here.

let original: typeof fetch | null = null

export const platformFetch: typeof fetch = (input, init) => (original ?? globalThis.fetch)(input, init)

/** Puts a wrapper in the place of the window's fetch. Answers false when there is one already. */
export function wrapPlatformFetch(wrapper: typeof fetch): boolean {
  if (original) return false
  original = globalThis.fetch.bind(globalThis)
  globalThis.fetch = wrapper
  return true
}
