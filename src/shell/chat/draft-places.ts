import { create } from 'zustand'
import type { TranslationKey } from '../../i18n/translate'
import type { IconName } from '../../ui/icons/icon'

/** Where a new session of a project can begin beside its branches and worktrees. */
export type DraftPlace = {
  id: string
  icon: IconName
  labelKey: TranslationKey
  /** The open draft goes there, with what is written in it. */
  choose(projectId: string): void
}

export const useDraftPlaces = create<readonly DraftPlace[]>()(() => [])

/** Answers how to take it out again. */
export function enterDraftPlace(place: DraftPlace): () => void {
  useDraftPlaces.setState((entered) => [...entered, place], true)
  return () => useDraftPlaces.setState((entered) => entered.filter((other) => other !== place), true)
}
