/*
 * Collects the development servers that a new tab can offer. Running terminal tabs give the
 * addresses that the project announced, a repeated request to the server gives the others, and
 * `mergeServers` joins both into one entry for each port. Ports that somebody has hidden are
 * stored by runtime key; they are not filtered out here, so whoever shows the list has to do that.
 */
import { useEffect, useState } from 'react'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { type DevServer, devServerList } from '../../../contract/browser-control'
import { normalizePath } from '../../../lib/paths'
import { parseUrl } from '../../../lib/parse-url'
import { callServer } from '../../../runtime/call-server'
import { getRuntimeKey } from '../../../runtime/endpoint'
import { createWindowStorage, joinEntries } from '../../../shell/window-storage'
import { useTerminalStore } from '../../../terminal/sessions/terminal-store'

/** `isAnnounced`: a command of the project has named this address. */
export type ServerEntry = DevServer & { isAnnounced: boolean }

/** Null: nobody knows what else runs. */
export function mergeServers(announced: readonly string[], discovered: readonly DevServer[] | null): ServerEntry[] {
  // The first entry for a port stays. Announced addresses go in first, so one on 5173 keeps its
  // own URL when 5173 is also discovered.
  const entries = new Map<number, ServerEntry>()
  for (const url of announced) {
    const { port, protocol } = parseUrl(url) ?? {}
    const number = Number(port) || (protocol === 'https:' ? 443 : 80)
    if (port !== undefined && !entries.has(number)) entries.set(number, { url, port: number, isAnnounced: true })
  }
  for (const server of discovered ?? []) {
    if (!entries.has(server.port)) entries.set(server.port, { ...server, isAnnounced: false })
  }
  return [...entries.values()].toSorted((one, other) => Number(other.isAnnounced) - Number(one.isAnnounced) || one.port - other.port)
}

/** Of the project's commands that run now. */
export function useAnnouncedAddresses(directory: string): readonly string[] {
  // Selects the stored tabs and derives the addresses outside: a selector that builds a new array
  // would look like a change at each update.
  const tabs = useTerminalStore((state) => state.folders[normalizePath(directory)]?.tabs)
  return (tabs ?? []).flatMap(({ status, address }) => (status === 'running' && address ? address : []))
}

export type Discovery = { state: 'loading' | 'unavailable' } | { state: 'ready'; servers: DevServer[] }

const pause = 4_000

/** Looks again and again while somebody looks at it. */
export function useDevServers(directory: string, isWatched: boolean): Discovery {
  const [discovery, setDiscovery] = useState<Discovery>({ state: 'loading' })
  useEffect(() => {
    if (!isWatched) return
    const stop = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    const look = async () => {
      // A hidden document asks nothing and keeps the last result, but the timer goes on, so
      // looking resumes by itself.
      const found = document.hidden ? null : await readDevServers(directory, stop.signal)
      // An aborted request also comes back as 'unavailable'. Stopping here keeps that out of the
      // state and sets no timer after the cleanup.
      if (stop.signal.aborted) return
      if (found) setDiscovery(found)
      // Set only after the answer, so that slow requests don't overlap.
      timer = setTimeout(() => void look(), pause)
    }
    void look()
    return () => {
      stop.abort()
      clearTimeout(timer)
    }
  }, [directory, isWatched])
  return discovery
}

async function readDevServers(directory: string, signal: AbortSignal): Promise<Discovery> {
  try {
    const { servers } = await callServer('/api/dev-servers', devServerList, { directory, signal })
    return { state: 'ready', servers }
  } catch {
    return { state: 'unavailable' }
  }
}

// ---- servers that nobody wants to see here, such as databases with a page of their own

type HiddenPorts = { byServer: Record<string, readonly number[]> }
const storage = createWindowStorage<HiddenPorts>({ byServer: joinEntries })
const useStoredPorts = create<HiddenPorts>()(
  persist((): HiddenPorts => ({ byServer: {} }), {
    name: 'morvalen.hidden-ports',
    version: 1,
    storage,
    onRehydrateStorage: () => (state) => state && storage.markSaved(state),
  }),
)
/**
 * Shared, because a new empty array from the selector would count as a change each time.
 */
const none: readonly number[] = []

export function useHiddenPorts(): readonly number[] {
  return useStoredPorts(({ byServer }) => byServer[getRuntimeKey()] ?? none)
}

export function changeHiddenPorts(change: (ports: readonly number[]) => readonly number[]): void {
  useStoredPorts.setState(({ byServer }) => ({ byServer: { ...byServer, [getRuntimeKey()]: change(byServer[getRuntimeKey()] ?? none) } }))
}
