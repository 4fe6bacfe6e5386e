import type { StoreApi } from 'zustand'
import type { Translate } from '../../../../i18n/translate'
import { keepForm, readLeftForm } from '../../../../kit/left-forms'
import { getRuntimeKey } from '../../../../runtime/endpoint'
import { confirmQuestion } from '../../../../ui/dialogs/confirm-question'
import { askBeforeUnload } from './item-edits'

// Each store holds one draft, an item that isn't created yet. So it outlives its page. The browser asks before the window takes it along.

export type Draft = { name?: string; copyOf?: unknown; request?: unknown } | null

const filledByItself = new Set(['name', 'scope', 'source', 'mode', 'copyOf'])

/** Somebody has worked on it. */
export function isTouchedDraft(draft: Draft): boolean {
  return Object.entries(draft ?? {}).some(
    ([field, value]) => !filledByItself.has(field) && value !== undefined && value !== null && value !== '',
  )
}

/** For the module that begins the drafts of a store: after a crash the last one is there again. */
export function keepDraft<Field extends string, Held extends Draft>(store: StoreApi<Record<Field, Held>>, field: Field): void {
  const read = () => store.getState()[field]
  /** Nobody is asked at each end of a window about what has come back by itself, and does so again. */
  let putBack: unknown
  const put = (draft: unknown) => {
    putBack = draft
    store.setState({ [field]: draft } as Record<Field, Held>)
  }
  askBeforeUnload(() => read() !== putBack && isTouchedDraft(read()))
  store.subscribe((state, before) => {
    const draft = state[field]
    if (draft === before[field]) return
    // What an agent sends along may hold keys.
    keepForm(field, isTouchedDraft(draft) ? { draft: { ...draft, request: undefined }, server: getRuntimeKey() } : null)
  })
  void readLeftForm(field).then((left) => {
    if (!left || read()) return
    // Another server doesn't have the item that it was copied from.
    put(left.server === getRuntimeKey() ? left.draft : { ...(left.draft as Draft), copyOf: undefined })
  })
}

/** Before a draft takes the place of another one. */
export function mayReplaceDraft(draft: Draft, t: Translate): Promise<boolean> {
  if (!isTouchedDraft(draft)) return Promise.resolve(true)
  return mayLose(t, t('settings.item.replaceDraft.question', { name: draft?.name ?? '' }), t('settings.item.replaceDraft.action'))
}

export function mayDiscardDraft(draft: Draft, t: Translate): Promise<boolean> {
  return mayLose(t, t('settings.item.discardDraft.question', { name: draft?.name ?? '' }), t('settings.item.discardDraft'))
}

function mayLose(t: Translate, title: string, action: string): Promise<boolean> {
  return confirmQuestion.ask({ title, message: t('settings.item.replaceDraft.message'), action, destructive: true })
}
