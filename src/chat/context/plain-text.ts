/*
 * Writes the parts of a message as one markdown text. For a prompt, each text part is first tried
 * as a context payload and then searched for a closing terminal block; what is found becomes a
 * header, a quoted body and perhaps the user's comment. Other messages give their texts as they
 * are. The length limit applies to each piece, not to the whole.
 */
import { fenceCode, quoteFileName, quoteLines } from '../../lib/markdown-text'
import type { PartRecord, TextPart } from '../../runtime/opencode/records'
import { type ContextPayload, readContextPayload } from './context-payload'
import { parseTerminalContextBlock, type TerminalContext } from './terminal-context'

// Messages as markdown that reads well outside the transcript, for models and for files. The words are always English.

export type PlainTextOptions = {
  /** The parts are a prompt's: what was attached to it is quoted. */
  user?: boolean
  /** Most characters of each text, quote and comment. */
  fieldLimit?: number
}

export function partsToPlainText(parts: readonly PartRecord[], { user = false, fieldLimit }: PlainTextOptions = {}): string {
  const entriesOf = (part: TextPart): string[] => {
    if (!user) return [shortenField(part.text, fieldLimit)]
    // A payload comes first: such a part is written from its payload, and its text isn't searched
    // for a terminal block.
    const payload = readContextPayload(part)
    if (payload) return [quoteContextPayload(payload, part.text, fieldLimit)]
    const { visibleText, contexts } = parseTerminalContextBlock(part.text)
    return [shortenField(visibleText, fieldLimit), ...contexts.map((context) => quoteTerminal(context, fieldLimit))]
  }
  // Parts that aren't text add nothing, and neither do blank entries, so no run of empty
  // paragraphs is left between the others.
  return parts
    .flatMap((part) => (part.type === 'text' ? entriesOf(part) : []))
    .map((entry) => entry.trim())
    .filter(Boolean)
    .join('\n\n')
}

/** The texts of a message, a blank line between them. */
export function messageTextOfParts(parts: readonly PartRecord[]): string {
  return partsToPlainText(parts)
}

function quoteContextPayload(payload: ContextPayload, partText: string, fieldLimit?: number): string {
  switch (payload.kind) {
    case 'code-comment': {
      const { fileLabel, startLine, endLine, side, code, language, text } = payload
      const header = `Quoted from ${quoteFileName(fileLabel)}, lines ${startLine}-${endLine}${side ? `, ${side}` : ''}:`
      return formatQuoteBlock(header, code, text, fieldLimit, language)
    }
    case 'file-quote': {
      const { fileLabel, startLine, endLine = startLine, quote, text } = payload
      const lines = startLine === undefined ? '' : `, lines ${startLine}-${endLine}`
      return formatQuoteBlock(`Quoted from ${quoteFileName(fileLabel)}${lines}:`, quote, text, fieldLimit)
    }
    case 'chat-quote':
      return formatQuoteBlock('Quoted from an earlier message:', payload.quote, payload.text, fieldLimit)
    case 'browser-annotation':
      return formatQuoteBlock(`Browser annotation on ${payload.pageUrl}:`, payload.prompt, payload.text, fieldLimit)
    case 'pr-comment': {
      const what = payload.provider === 'gitlab' ? 'GitLab merge request comment' : 'GitHub PR comment'
      return formatQuoteBlock(`${what}, ${payload.label}:`, payload.body, payload.text, fieldLimit)
    }
    case 'pr-check': {
      const what = payload.provider === 'gitlab' ? 'GitLab merge request pipeline job' : 'GitHub PR check'
      // The empty language still fences the output as code; leaving the argument out would quote
      // it as prose.
      return formatQuoteBlock(`${what}, ${payload.label}:`, payload.output, payload.text, fieldLimit, '')
    }
    case 'terminal':
      return quoteTerminal({ ...payload, text: payload.output }, fieldLimit)
    default:
      // The remaining kinds, such as issues and pull requests, have no quote form here and keep
      // the text of their part.
      return shortenField(partText, fieldLimit)
  }
}

function quoteTerminal({ terminalLabel, startLine, endLine, text }: TerminalContext, fieldLimit?: number): string {
  return formatQuoteBlock(`Terminal ${terminalLabel}, lines ${startLine}-${endLine}:`, text, '', fieldLimit, '')
}

/** With a `language`, be it empty, the body is code. */
function formatQuoteBlock(header: string, body: string, comment: string, fieldLimit?: number, language?: string): string {
  // The body is cut before it is fenced. Cutting afterwards could take off the closing fence and
  // let the code run on into what follows.
  const shortBody = shortenField(body, fieldLimit)
  const block = `${header}\n\n${quoteLines(language === undefined ? shortBody : fenceCode(shortBody, language))}`
  return comment.trim() ? `${block}\n\n**User comment:**\n\n${shortenField(comment, fieldLimit)}` : block
}

/**
 * The mark comes on top of the limit: "abcdefgh" with a limit of 5 becomes "abcde… [truncated]".
 * Without a limit the text stays whole.
 */
function shortenField(text: string, limit?: number): string {
  if (limit === undefined || text.length <= limit) return text
  // Half a surrogate pair is no text any more.
  return `${text.slice(0, limit).replace(/[\ud800-\udbff]$/, '')}… [truncated]`
}
