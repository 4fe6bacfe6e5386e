import { translateNow } from '../i18n/translate-now'
import { getRuntimeKey } from '../runtime/endpoint'
import { draftKey, identityOfDraftKey } from '../sessions/drafts/composer-drafts'
import { toast } from '../ui/toast'
import { showDraft } from './home-composer'
import { loadKeptRecordings } from './recordings-mark'
import { shownComposers } from './shown-composers'

let toldServer: string | null = null

/**
 * Once for each server: messages that still waited for their words when their page went away. They never go out by themselves any more.
 * A chat on screen gets its words, and tells then.
 */
export async function tellUnsentMessages(): Promise<void> {
  const server = getRuntimeKey()
  if (toldServer === server) return
  toldServer = server
  const recordings = await loadKeptRecordings()
  for (const key of (await recordings?.findUnsentDrafts()) ?? []) {
    const { sessionId, ...folder } = identityOfDraftKey(key)
    const isShown = [...shownComposers].some(({ target }) => draftKey(target.identity) === key)
    if (isShown || folder.runtimeKey !== server) continue
    // A question on the side has no session before it is sent.
    const open = () => showDraft({ ...folder, sessionId: sessionId?.replace('btw-pending:', '') ?? null })
    toast.warning(translateNow('chat.dictation.unsent'), {
      description: translateNow('chat.dictation.unsentEarlier'),
      action: { label: translateNow('common.open'), onClick: open },
    })
  }
}
