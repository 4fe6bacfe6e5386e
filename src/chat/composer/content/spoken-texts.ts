import { create } from 'zustand'
import type { ComposerTarget } from '../composer-types'

/** What somebody speaks into a composer. Who writes it down enters it here. */
export type SpokenText = {
  isFor(target: ComposerTarget): boolean
  /** "speaking": nobody writes in the composer meanwhile. After that its words are awaited, until they come or that fails. */
  state: 'speaking' | 'awaited' | 'slow' | 'failed'
}

export const useSpokenTexts = create<readonly SpokenText[]>()(() => [])

export function isSpokenInto(texts: readonly SpokenText[], target: ComposerTarget): boolean {
  return texts.some((text) => text.isFor(target))
}
