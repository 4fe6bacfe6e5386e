import type { StoreApi } from 'zustand'
import type { Translate } from '../../../../i18n/translate'
import type { ForProject } from '../../../../config/catalogues/for-project'
import { keepForm, readLeftForm } from '../../../../kit/left-forms'
import { getRuntimeKey } from '../../../../runtime/endpoint'
import { registerRuntimeReset } from '../../../../runtime/switch-reset'
import { confirmQuestion } from '../../../../ui/dialogs/confirm-question'
import { askBeforeUnload } from './item-edits'

// Each store holds one draft, an item that isn't created yet. So it outlives its page. The browser asks before the window takes it along.

export type Draft = (ForProject & { name?: string; copyOf?: unknown }) | null

/** Selects the draft of a store. Its own name may be that of a stored item; none of those has an empty one. */
export const draftName = ''

const filledByItself = new Set(['name', 'scope', 'projectPath', 'source', 'mode', 'copyOf'])

/** Somebody has worked on it. */
export function isTouchedDraft(draft: Draft): boolean {
  return Object.entries(draft ?? {}).some(
    ([field, value]) => !filledByItself.has(field) && value !== undefined && value !== null && value !== '',
  )
}

/** For the module that begins the drafts of a store: after a crash the last one is there again, as far as `withoutSecrets` leaves it. */
export function keepDraft<Field extends string, Held extends Draft>(
  store: StoreApi<Record<Field, Held>>,
  field: Field,
  withoutSecrets = (draft: NonNullable<Held>): object => draft,
): void {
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
    keepForm(field, draft && isTouchedDraft(draft) ? { draft: withoutSecrets(draft), server: getRuntimeKey() } : null)
  })
  void readLeftForm(field).then((left) => {
    if (!left || read()) return
    // Another server has neither the item that it was copied from nor the project.
    put(left.server === getRuntimeKey() ? left.draft : { ...(left.draft as Draft), copyOf: undefined, projectPath: undefined })
  })
  registerRuntimeReset('caches', () => {
    const draft = read()
    if (draft?.projectPath) store.setState({ [field]: { ...draft, projectPath: undefined } } as Record<Field, Held>)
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
