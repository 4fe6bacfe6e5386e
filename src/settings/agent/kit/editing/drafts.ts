import type { Translate } from '../../../../i18n/translate'
import { confirmQuestion } from '../../../../ui/dialogs/confirm-question'

// Each store holds one draft, an item that isn't created yet. So it outlives its page, but not the window.

export type Draft = { name?: string } | null

const filledByItself = new Set(['name', 'scope', 'source', 'mode', 'copyOf'])

/** Somebody has worked on it. */
export function isTouchedDraft(draft: Draft): boolean {
  return Object.entries(draft ?? {}).some(
    ([field, value]) => !filledByItself.has(field) && value !== undefined && value !== null && value !== '',
  )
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
