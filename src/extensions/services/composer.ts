/*
 * Lets extensions write into a composer, attach an item to a message, and send a prompt to a
 * session. The first two change drafts and leave the sending to the user. `sendPrompt` goes past
 * the composer: it builds content of its own, puts it into the outbox and waits through
 * `awaitSending` for the outcome.
 */
import { noContent } from '../../chat/composer/content/composer-content'
import { changeComposerText, getComposerText, joinTexts } from '../../chat/composer/content/composer-texts'
import { type Outcome, putIntoOutbox } from '../../chat/outbox/outbox'
import { deliver } from '../../chat/outbox/post-message'
import { readWindowChoice } from '../../config/choices/send-choice'
import { readChatChoice } from '../../kit/pickers/use-session-selection'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { type ContentPlace, findChatOf, findMainComposer, sessionContentPlace } from '../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { queueTarget, getQueueForTarget } from '../../sessions/queue/message-queue-store'
import { readRevert } from '../../sessions/sending/revert-marker'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { AttachTarget } from '../../shell/chat/attachables'
import { isSendRefusedIn } from '../../shell/chat/send-checks'
import { getSessionStatusType } from '../../sync/sync-reads'
import { ExtensionHostError, type ExtensionItem, type RequestPayload } from '../frames/frame-messages'

/** The composer of a session, whatever is on screen by now. Null: of the draft that is there at this moment. */
export function findComposer(sessionId: string | null, directory: string | null): ContentPlace {
  // No session and the session on screen both lead to the main composer; another one is looked up
  // by its id and directory.
  if (sessionId === null || sessionId === useSessionUiStore.getState().currentSessionId) return findMainComposer()
  return findChatOf(sessionId, directory)
}

/** Nothing that the user wrote is replaced: only what the same extension has put there before. */
const lastTexts = new Map<string, string>()

export function writeIntoComposer(
  { identity }: ContentPlace,
  guestId: string,
  { text, mode }: { text: string; mode: 'replace' | 'append' },
): void {
  // If the extension last left `abc` and the user made it `abcd`, the two no longer match, and
  // `replace` keeps the text and joins to it just as `append` does.
  const held = getComposerText(identity).text
  const kept = mode === 'replace' && held === lastTexts.get(guestId) ? '' : held
  const joined = joinTexts(kept, text)
  changeComposerText(identity, { text: joined })
  lastTexts.set(guestId, joined)
}

/** The agent reads it beside the next message, which takes each item once. */
export function attachItem(target: AttachTarget, guestId: string, { kind, text = '', ...item }: ExtensionItem): void {
  const { addDraft, removeDraft, getDrafts } = useContextDraftsStore.getState()
  // An item is recognised by its url, whichever extension attached it. The older draft goes first,
  // so attaching it twice leaves one, with the newer content.
  for (const held of getDrafts(target)) if (held.reference?.url === item.url) removeDraft(target, held.id)
  const { id, title, url, author, branches, data } = item
  const reference = { kind: 'guest' as const, isPull: kind === 'pull', providerId: guestId, id, title, url, text, author, branches, data }
  addDraft(target, {
    source: 'reference',
    fileLabel: `${id} ${title}`,
    startLine: 0,
    endLine: 0,
    code: '',
    language: '',
    text: '',
    reference,
  })
}

export type Sending = 'sent' | 'failed' | 'no-model'

/** How a message ends that is on its way. Of a failure the user has been told. */
export async function awaitSending(ended: Promise<Outcome>): Promise<Sending> {
  // Only `arrived` counts as sent. For any other outcome the answer depends on whether the window
  // has a choice at the time the message ended.
  if ((await ended) === 'arrived') return 'sent'
  return readWindowChoice() ? 'failed' : 'no-model'
}

/**
 * Throws `SESSION_BUSY` while the session works, has taken back messages or has others queued, and
 * answers `failed` where a check refuses the sending. In all these cases nothing has entered the
 * outbox.
 */
export async function sendPrompt({ text }: RequestPayload<'prompt'>, sessionId: string, directory: string): Promise<{ sent: Sending }> {
  const status = getSessionStatusType(sessionId)
  if (status === 'busy' || status === 'retry') throw new ExtensionHostError('SESSION_BUSY', 'Session is busy.')
  if (readRevert(sessionId)) throw new ExtensionHostError('SESSION_BUSY', 'Taken back messages wait for the user in this session.')
  const folder = normalizePath(directory)
  const runtimeKey = getRuntimeKey()
  const queue = queueTarget(runtimeKey, folder, sessionId)
  // A prompt sent now would overtake the messages that are already waiting.
  if (getQueueForTarget(queue).length > 0) throw new ExtensionHostError('SESSION_BUSY', 'Other messages wait in this session.')
  if (isSendRefusedIn({ directory: folder, sessionId })) return { sent: 'failed' }
  const place = sessionContentPlace({ runtimeKey, directory: folder, sessionId })
  const target = {
    ...place,
    runtimeKey,
    sessionId,
    directory: folder,
    mentionDirectory: folder,
    draftId: null,
    queueTarget: queue,
    side: null,
    isPinned: false,
    isPromotedSide: false,
  }
  // Words of an extension name no files, snippets or commands of the user.
  const content = { ...noContent, text, isVerbatim: true }
  // There is no await before this point, so nothing else can run between the checks above and the
  // entry into the outbox.
  const entry = putIntoOutbox({
    road: 'agent',
    target,
    draft: null,
    choice: readChatChoice(sessionId),
    content,
    command: null,
    answersRequests: false,
    wantsQueued: null,
  })
  // Not awaited, because the outcome is read from `entry.ended` on the next line.
  void deliver(entry)
  return { sent: await awaitSending(entry.ended) }
}
