import { create } from 'zustand'
import type { Dictation } from './dictation'

export type DictationState = {
  status: 'preparing' | 'recording' | 'uploading' | 'failed'
  /** As far as it is known. */
  text: string
  seconds: number
  /** The whole text takes long: the user need not wait for it. */
  isSlow: boolean
  /** What is wrong, in a sentence. */
  trouble: string | null
  dictation: Dictation
}

/** The dictations under way, by the key of their place. */
export const useDictationStore = create<Readonly<Record<string, DictationState>>>()(() => ({}))
