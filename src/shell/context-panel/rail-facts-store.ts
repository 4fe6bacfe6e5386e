import { create } from 'zustand'
import { readText, writeText } from '../../runtime/browser-storage'
import { getRuntimeKey } from '../../runtime/endpoint'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { ContextSurfaceMode } from './context-surfaces'

// What the context rail tells about its surfaces beyond their names. The features that know write it here; until they do,
// the rail says nothing about it.

export type RailFacts = {
  /** Pull requests are offered once an account of a source host is connected. Null: nobody has looked yet. */
  hasSourceControl: boolean | null
  /** Somebody is signed in at Linear. */
  hasLinear: boolean
  /** How many files differ from the last commit, by `contextPanelDirectoryKey`. */
  changedFiles: Readonly<Record<string, number>>
  /** How much the terminals or an extension's surface have to tell. Looking at them takes that away. */
  notices: { readonly [Mode in ContextSurfaceMode]?: number }
}

const storageKey = () => `mv.contextRail.hasSourceControl:${getRuntimeKey()}`

/** Begins with what this server last had: a button that comes later moves all others away from under a finger. */
const begin = (): RailFacts => ({
  hasSourceControl: readText(storageKey()) === 'true' || null,
  hasLinear: false,
  changedFiles: {},
  notices: {},
})

export const useRailFacts = create<RailFacts>()(begin)
registerRuntimeReset('caches', () => useRailFacts.setState(begin()))

export function setSourceControl(hasSourceControl: boolean): void {
  writeText(storageKey(), String(hasSourceControl))
  useRailFacts.setState({ hasSourceControl })
}

export function setChangedFiles(directoryKey: string, count: number): void {
  useRailFacts.setState((state) =>
    state.changedFiles[directoryKey] === count ? state : { changedFiles: { ...state.changedFiles, [directoryKey]: count } },
  )
}

export function setSurfaceNotices(mode: ContextSurfaceMode, count: number): void {
  useRailFacts.setState((state) => ((state.notices[mode] ?? 0) === count ? state : { notices: { ...state.notices, [mode]: count } }))
}
