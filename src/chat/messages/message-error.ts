import type { Translate } from '../../i18n/translate'
import { isRecord } from '../../lib/is-record'
import type { AssistantMessage, PartRecord } from '../../runtime/opencode/records'
import { firstText } from '../../runtime/opencode/tool-call-readers'
import { retryNoticeType } from '../transcript/turns/retry-notice'
import { isAuthErrorMessage } from './auth-error'

export type MessageError = {
  /** Only "failed" is trouble: the user has stopped the turn, or OpenCode tries again by itself. */
  kind: 'failed' | 'stopped' | 'retry'
  text: string
  /** What the provider answered, word for word. */
  responseBody?: string
}

/** Why an answer that is being written has nothing yet. A window that opens between two attempts learns it only from there. */
export function findRetryReason({ retry }: AssistantMessage, parts: readonly PartRecord[]) {
  return retry && parts.length === 0 ? { type: retryNoticeType, message: retry.error.message } : undefined
}

/** Null when there is no error, or one that says nothing. */
export function describeMessageError(error: unknown, t: Translate): MessageError | null {
  if (!isRecord(error)) return null
  const name = firstText(error, 'type', 'name')
  const text = (isRecord(error.data) && firstText(error.data, 'message')) || firstText(error, 'message') || name
  if (!text) return null
  const responseBody = isRecord(error.response) ? firstText(error.response, 'body')?.trim() : undefined
  if (name === retryNoticeType) return { kind: 'retry', text: t('chat.message.error.retry', { text }), responseBody }
  if (isAuthErrorMessage(text)) return { kind: 'failed', text: t('chat.message.error.auth'), responseBody: responseBody ?? text }
  const wasStopped = [name, text].some((word) => word?.trim().toLowerCase() === 'aborted')
  if (wasStopped) return { kind: 'stopped', text: t('chat.message.error.aborted') }
  return { kind: 'failed', text: t('chat.message.error.failed', { text }), responseBody }
}
