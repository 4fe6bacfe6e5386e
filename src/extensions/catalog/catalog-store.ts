import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useUIStore } from '../../shell/ui-store'
import { type CatalogAnswers, noAnswers } from './catalog-servers'

type CatalogState = {
  /** The entry whose page is shown; null: the list is. */
  openId: string | null
  /** One at a time: each may restart OpenCode. */
  installingId: string | null
  /** The entry that was just set up and wants a sign-in, which begins by itself on its page. */
  signInId: string | null
  /** By entry. Whoever looks for a token elsewhere finds here what was typed before. */
  answers: Readonly<Record<string, CatalogAnswers>>
}

const initial: CatalogState = { openId: null, installingId: null, signInId: null, answers: {} }

/** What happens in the catalog, also while nobody looks at it. */
export const useCatalogStore = create<CatalogState>()(() => initial)

registerRuntimeReset('caches', () => useCatalogStore.setState(initial))

export function answersFor(entryId: string): CatalogAnswers {
  return useCatalogStore.getState().answers[entryId] ?? noAnswers
}

export function changeAnswers(entryId: string, changes: Partial<CatalogAnswers>): void {
  useCatalogStore.setState(({ answers }) => ({ answers: { ...answers, [entryId]: { ...(answers[entryId] ?? noAnswers), ...changes } } }))
}

/** Whoever comes back later decides anew. */
export function forgetSignIn(entryId: string): void {
  if (useCatalogStore.getState().signInId === entryId) useCatalogStore.setState({ signInId: null })
}

export function openCatalogEntry(openId: string | null): void {
  useCatalogStore.setState({ openId })
  useUIStore.getState().setIntegrationsCatalogOpen(true)
}
