/*
 * Remembers which list sections are folded, in a store that is persisted through window storage.
 */
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { createWindowStorage } from '../../../../shell/window-storage'

/**
 * A key that isn't in here belongs to an open section, so sections start open.
 */
type FoldedSections = { folded: readonly string[] }

/** Sections of lists that the user has folded up, by their `foldKey`. */
export const useFoldedSections = create<FoldedSections>()(
  persist((): FoldedSections => ({ folded: [] }), { name: 'settings-folded-sections', storage: createWindowStorage<FoldedSections>() }),
)

/**
 * Toggling "a" twice goes from [] to ["a"] and back to [].
 */
export function toggleSection(key: string): void {
  useFoldedSections.setState(({ folded }) => ({
    folded: folded.includes(key) ? folded.filter((other) => other !== key) : [...folded, key],
  }))
}
