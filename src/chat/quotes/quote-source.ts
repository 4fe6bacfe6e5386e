import type { MessageWithParts } from '../../runtime/opencode/records'
import type { QuoteAnchor } from '../../sync/comment-draft-storage'
import { readContextPayload } from '../context/context-payload'
import type { TranscriptModel } from '../transcript/turns/transcript-model'

/** This many letters on one side of a quote tell its place, where those on the other side were not the message's own. */
const tellingLength = 12

/**
 * The id of the loaded message that a quote was taken from, else null. A fork holds copies of the messages, under new ids:
 * there the quote's words, with those around them, tell which one it is.
 */
export function findQuoteSource(model: TranscriptModel, messageId: string, anchor: QuoteAnchor): string | null {
  if (model.entryIndexByMessageId.has(messageId)) return messageId
  const [before, quoted, after] = [lettersOf(anchor.prefix), lettersOf(anchor.text), lettersOf(anchor.suffix)]
  const passages = [
    before + quoted + after,
    before.length >= tellingLength && before + quoted,
    after.length >= tellingLength && quoted + after,
  ]
  const messages = model.projection.turns.flatMap((turn) => turn.messages)
  for (const passage of passages) {
    const source = passage && messages.find((message) => lettersOfMessage(message).includes(passage))
    if (source) return source.info.id
  }
  return null
}

const known = new WeakMap<MessageWithParts, string>()

/** A quote is taken from the drawn text, in which these are not: targets of links, lines that open code, numbers of lists. */
const undrawn = /\]\([^)\n]*\)|^ *```.*|^ *\d+[.)] /gm

function lettersOfMessage(message: MessageWithParts): string {
  if (!known.has(message)) {
    const texts = message.parts.flatMap((part) => ('text' in part && !readContextPayload(part) ? part.text : []))
    known.set(message, lettersOf(texts.join('\n').replace(undrawn, '')))
  }
  return known.get(message)!
}

/** Letters and digits only, so that the marks of markdown make no difference. */
function lettersOf(text: string): string {
  return text.replace(/[^\p{L}\p{N}]+/gu, '')
}
