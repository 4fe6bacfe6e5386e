import { vi } from 'vitest'
import type { TestServer } from '../../sync/test-window'

// For tests only: what can go wrong between a window and its server.

/** `pass` asks the server. */
type Trouble = (path: string, pass: () => Promise<Response>) => Promise<Response>

export const noTrouble: Trouble = (_path, pass) => pass()
export const offline = () => Promise.reject(new TypeError('fetch failed'))

let trouble = noTrouble

export function setTrouble(next: Trouble): void {
  trouble = next
}

export function installTrouble(server: TestServer): void {
  const { fetch } = globalThis
  vi.stubGlobal('fetch', (input: RequestInfo | URL, init?: RequestInit) => {
    const { origin, pathname } = new URL(input instanceof Request ? input.url : String(input))
    return origin === server.address() ? trouble(pathname, () => fetch(input, init)) : fetch(input, init)
  })
}
