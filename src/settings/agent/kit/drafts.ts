import type { Translate } from '../../../i18n/translate'
import { confirmQuestion } from '../../../ui/dialogs/confirm-question'

// Each store holds one draft, an item that isn't created yet. So it outlives its page, but not the window.

type Draft = { name?: string } | null

const filledByItself = new Set(['name', 'scope', 'source', 'mode', 'copyOf'])

/** Somebody has worked on it. */
export function isTouchedDraft(draft: Draft): boolean {
  return Object.entries(draft ?? {}).some(([field, value]) => !filledByItself.has(field) && value !== undefined && value !== null && value !== '')
}

/** Before a draft takes the place of another one. */
export async function mayReplaceDraft(draft: Draft, t: Translate): Promise<boolean> {
  if (!isTouchedDraft(draft)) return true
  return confirmQuestion.ask({
    title: t('settings.item.replaceDraft.question', { name: draft?.name ?? '' }),
    message: t('settings.item.replaceDraft.message'),
    action: t('settings.item.replaceDraft.action'),
    destructive: true,
  })
}
