import type { Translate } from '../../i18n/translate'
import { isRecord } from '../../lib/is-record'
import type { AssistantMessage, PartRecord } from '../../runtime/opencode/records'
import { firstText } from '../../runtime/opencode/tool-calls/tool-call-readers'
import { retryNoticeType } from '../transcript/turns/retry-notice'
import { isAuthErrorMessage } from './auth-error'

export type MessageError = {
  /** Only "failed" is trouble: the user has stopped the turn, OpenCode tries again by itself, or the answer is shorter than it was to be. */
  kind: 'failed' | 'stopped' | 'retry' | 'cut'
  text: string
  /** The provider did not accept the user's sign-in. */
  isSignInRefused?: true
  /** What the provider answered, word for word. */
  responseBody?: string
}

/** Why an answer that is being written has nothing yet. A window that opens between two attempts learns it only from there. */
export function findRetryReason({ retry }: AssistantMessage, parts: readonly PartRecord[]) {
  return retry && parts.length === 0 ? { type: retryNoticeType, message: retry.error.message } : undefined
}

/** Why an answer ended without an error and before its time. */
export function describeEarlyEnd(finish: AssistantMessage['finish'], hasText: boolean, t: Translate): MessageError | null {
  const describe = (reason: 'length' | 'filter' | 'unknown'): MessageError => {
    return {
      kind: 'cut',
      text: t(hasText && reason !== 'unknown' ? `chat.message.ending.${reason}` : `chat.message.ending.${reason}Empty`),
    }
  }
  if (finish === 'length') return describe('length')
  if (finish === 'content-filter') return describe('filter')
  return !hasText && (finish === 'unknown' || finish === 'error') ? describe('unknown') : null
}

/** Null when there is no error, or one that says nothing. */
export function describeMessageError(error: unknown, t: Translate): MessageError | null {
  if (!isRecord(error)) return null
  const name = firstText(error, 'type', 'name')
  const text = (isRecord(error.data) && firstText(error.data, 'message')) || firstText(error, 'message') || name
  if (!text) return null
  const responseBody = isRecord(error.response) ? firstText(error.response, 'body')?.trim() : undefined
  if (name === retryNoticeType) return { kind: 'retry', text: t('chat.message.error.retry', { text }), responseBody }
  if (isAuthErrorMessage(text)) {
    return { kind: 'failed', text: t('chat.message.error.auth'), isSignInRefused: true, responseBody: responseBody ?? text }
  }
  const wasStopped = [name, text].some((word) => word?.trim().toLowerCase() === 'aborted')
  if (wasStopped) return { kind: 'stopped', text: t('chat.message.error.aborted') }
  return { kind: 'failed', text: t('chat.message.error.failed', { text }), responseBody }
}
