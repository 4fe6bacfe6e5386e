import { create } from 'zustand'
import type { ComposerTarget } from '../chat/composer/composer-types'
import { type SpokenText, useSpokenTexts } from '../chat/composer/content/spoken-texts'
import type { Dictation } from './dictation'

export type DictationState = {
  status: 'preparing' | 'recording' | 'uploading' | 'failed'
  /** As far as it is known. */
  text: string
  /** A second has been recorded: a press can't be the other half of a double click any more. */
  isUnderWay: boolean
  /** For seconds no sound has come from the microphone, or it has stopped. */
  isSilent: boolean
  /** The whole text takes long: the user need not wait for it. */
  isSlow: boolean
  /** The draft goes out once the words are in it. */
  isToBeSent: boolean
  /** The words are there, and wait for the end of a shell command that was begun since. */
  isAfterShell: boolean
  /** How much of the speech model has arrived, in percent; null: all, or none is needed. */
  downloaded: number | null
  /** What is wrong, in a sentence. */
  trouble: string | null
  dictation: Dictation
}

/** The dictations under way, by the key of their place. */
export const useDictationStore = create<Readonly<Record<string, DictationState>>>()(() => ({}))

export function findDictation(dictations: Readonly<Record<string, DictationState>>, target: ComposerTarget): DictationState | undefined {
  return Object.values(dictations).find(({ dictation }) => dictation.isFor(target))
}

/** The dictation isn't over: nobody writes in the composer meanwhile. */
export function isSpeaking({ status }: DictationState): boolean {
  return status === 'preparing' || status === 'recording'
}

function stateOf(state: DictationState): SpokenText['state'] {
  if (isSpeaking(state)) return 'speaking'
  if (state.status === 'failed') return 'failed'
  return state.isSlow ? 'slow' : 'awaited'
}

useDictationStore.subscribe((dictations) => {
  const texts = Object.values(dictations).map((state): SpokenText => {
    return { isFor: (target) => state.dictation.isFor(target), state: stateOf(state) }
  })
  useSpokenTexts.setState(texts, true)
})
