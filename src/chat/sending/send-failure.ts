import type { TranslationKey } from '../../i18n/translate'
import { translateNow } from '../../i18n/translate-now'
import { type ErrorCode, hasErrorCode } from '../../lib/error-code'
import { isTransientNetworkError, OpenCodeApiError } from '../../runtime/opencode/errors'
import { describeFailure } from '../../sessions/describe-failure'
import { toast } from '../../ui/toast'
import { type ReturnPlace, withPlace } from './action-failure'

/** In the words of OpenCode and what lies before it. */
const refusals: [RegExp, TranslationKey][] = [
  [/payload too large|entity too large|\b413\b/, 'chat.chatInput.toast.attachmentsTooLarge'],
  [/enospc|edquot|no space left|disk is full|\b507\b/, 'chat.chatInput.toast.diskFull'],
]

/** The failures of this window itself. The first that fits decides. */
const ownFailures: [ErrorCode, TranslationKey][] = [
  ['server-changed', 'chat.chatInput.toast.serverChanged'],
  ['agent-silent', 'chat.chatInput.toast.agentSilent'],
  ['session-not-created', 'chat.chatInput.toast.sessionNotCreated'],
]

/** The failure in its own words, without the name of the operation. */
function failureDetail(error: unknown): string {
  if (error instanceof OpenCodeApiError) return error.detail
  return error instanceof Error ? error.message : String(error ?? '')
}

/** What happened to a send and what to do about it; `detail` where only the failure's own words can say why. */
export function describeSendFailure(error: unknown): { key: TranslationKey; detail?: string } {
  const status = error instanceof OpenCodeApiError && error.status ? ` ${error.status}` : ''
  const isSaid = ([pattern]: [RegExp, TranslationKey]) => pattern.test(`${failureDetail(error)}${status}`.toLowerCase())
  const known = refusals.find(isSaid) ?? ownFailures.find(([code]) => hasErrorCode(error, code))
  if (known) return { key: known[1] }
  if (isTransientNetworkError(error)) {
    const isCommand = error instanceof OpenCodeApiError && error.operation === 'session.command'
    return { key: `chat.chatInput.toast.${isCommand ? 'commandUnconfirmed' : 'unreachable'}` }
  }
  return { key: 'chat.chatInput.toast.messageSendFailed', detail: describeFailure(error) }
}

/** `id`: a later notice with the same one takes its place. */
export function showSendFailure(error: unknown, place?: ReturnPlace, id?: string): void {
  const { key, detail } = describeSendFailure(error)
  toast.error(translateNow(key), withPlace(detail, place, id))
}

/** Of a message that waited in the queue. */
export function describeTakeFailure(error: unknown): TranslationKey {
  return hasErrorCode(error, 'taken-elsewhere') ? 'chat.queuedMessage.toast.takenElsewhere' : 'chat.queuedMessage.toast.takeFailed'
}

export function showUnattachedFile({ filename }: { filename: string }): void {
  toast.error(translateNow('chat.chatInput.toast.attachNamedFailed', { name: filename }))
}
