/*
 * Gives the words and the icon by which an attached item is shown to the user. Each function takes
 * a payload and decides by its `kind` alone, without state, so they can be called in any order.
 * Kinds that need the same treatment share a case, and linked items mostly end up in the default
 * branches.
 */
import type { Translate } from '../../i18n/translate'
import { isAbsolutePath, pathBaseName } from '../../lib/paths'
import { pullLabel } from '../../shell/branch-pulls'
import type { IconName } from '../../ui/icons/icon'
import type { ContextPayload } from './context-payload'

/** What an item says, for a preview of one line: the user's comment before what it is about. */
export function contextPayloadLabel(payload: ContextPayload): string {
  // `||` rather than `??`, because a comment of mere blanks has to give way too: text '  ' with
  // code 'x()' shows 'x()'. The last choice of each chain is returned untrimmed and may be empty.
  switch (payload.kind) {
    case 'code-comment':
      return payload.text.trim() || payload.code.trim() || payload.fileLabel
    case 'chat-quote':
    case 'file-quote':
      return payload.text.trim() || payload.quote
    case 'browser-annotation':
      return payload.text.trim() || payload.prompt.trim() || payload.pageUrl
    case 'pr-comment':
      return payload.text.trim() || payload.body.trim() || payload.label
    case 'pr-check':
      // A check's name says more in one line than its output, which comes last here.
      return payload.text.trim() || payload.label.trim() || payload.output
    case 'terminal':
      return payload.output.trim() || payload.terminalLabel
    default:
      // Only linked items are left, and the compiler knows it: a new kind without `title` and
      // `url` needs a case of its own.
      return payload.title.trim() || payload.url
  }
}

/** Where an item comes from. Files of the chat's folder go by their last name unless `nameFile` says otherwise. */
export function contextPartLabel(
  payload: ContextPayload,
  t: Translate,
  nameFile = (label: string) => (isAbsolutePath(label) ? label : pathBaseName(label) || label),
): string {
  switch (payload.kind) {
    case 'code-comment':
    case 'file-quote': {
      const { startLine: start, endLine: end } = payload
      const file = nameFile(payload.fileLabel)
      if (start === undefined || end === undefined) return t('chat.message.context.fileQuote', { file })
      if (start === end) return t('chat.message.context.codeCommentLine', { file, line: start })
      return t('chat.message.context.codeComment', { file, start, end })
    }
    case 'terminal':
      return t('chat.message.terminalContext', { terminal: payload.terminalLabel, start: payload.startLine, end: payload.endLine })
    case 'browser-annotation':
      return t('chat.message.context.browserAnnotation', { page: payload.pageUrl })
    case 'pr-comment':
      // The key is put together here, so a search for the whole key doesn't find this use. A
      // payload without a provider takes the `pr` wording.
      return t(`chat.message.context.${payload.provider === 'gitlab' ? 'mr' : 'pr'}Comment`, { label: payload.label })
    case 'pr-check':
      return t(`chat.message.context.${payload.provider === 'gitlab' ? 'mr' : 'pr'}Check`, { label: payload.label })
    case 'chat-quote':
      return t('chat.message.context.chatQuote')
    case 'repository-issue':
      return `#${payload.number} ${payload.title}`
    case 'change-request':
      return `${pullLabel({ provider: payload.provider ?? 'github', number: payload.number })} ${payload.title}`
    case 'linear-issue':
      return `${payload.identifier} ${payload.title}`
    default:
      // What is left are the two guest kinds, which have an `id` in place of a number.
      return `${payload.id} ${payload.title}`
  }
}

/** What was quoted; empty for linked issues and change requests. */
export function contextPartPreviewText(payload: ContextPayload): string {
  // A new kind with something to quote needs a case here. Without one it falls to the default and
  // shows nothing, with no error from the compiler.
  switch (payload.kind) {
    case 'code-comment':
      return payload.code
    case 'terminal':
    case 'pr-check':
      return payload.output
    case 'browser-annotation':
      return payload.prompt
    case 'pr-comment':
      return payload.body
    case 'file-quote':
    case 'chat-quote':
      return payload.quote
    default:
      return ''
  }
}

/**
 * The record is typed over every kind, so a new one doesn't compile until it has an icon.
 */
const icons: Record<ContextPayload['kind'], IconName> = {
  'code-comment': 'chat-1',
  terminal: 'terminal',
  'browser-annotation': 'global',
  'pr-comment': 'git-pull-request',
  'pr-check': 'close-circle',
  'file-quote': 'chat-1',
  'chat-quote': 'chat-1',
  'repository-issue': 'record-circle',
  'change-request': 'git-pull-request',
  'linear-issue': 'record-circle',
  'guest-issue': 'record-circle',
  'guest-pr': 'git-pull-request',
}

export function contextPayloadIcon({ kind }: ContextPayload): IconName {
  return icons[kind]
}
