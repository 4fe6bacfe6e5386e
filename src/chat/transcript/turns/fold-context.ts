/*
 * Moves context out of its synthetic messages and into the prompts it belongs to, and drops other
 * hidden messages unless an answer needs one to open its turn. One walk in order collects the
 * messages, with context waiting in a pending list until a prompt takes it; at the end each prompt
 * is joined with its context parts. Two weak maps keep the made objects for as long as their
 * source messages live.
 */
import { hasSameItems } from '../../../lib/collections'
import type { MessageWithParts, SyntheticMessage, TextPart } from '../../../runtime/opencode/records'
import { compareIds } from '../../../sync/messages/message-order'
import { readContextPayload } from '../../context/context-payload'
import { createHiddenParentTracker, hasHiddenRole } from './message-kinds'

type Folded = { message: MessageWithParts; context: TextPart[] }

// The same messages always give the same objects, so that their turns are not drawn again.
const contextParts = new WeakMap<SyntheticMessage, TextPart | null>()
const prompts = new WeakMap<MessageWithParts, { context: readonly TextPart[]; prompt: MessageWithParts }>()

/**
 * Context travels in messages of its own, before or just after its prompt: an agent at work may have written something between the two.
 * It is shown as parts of that prompt.
 */
export function foldSyntheticContextMessages(messages: readonly MessageWithParts[]): readonly MessageWithParts[] {
  if (!messages.some(({ info }) => hasHiddenRole(info))) return messages

  const folded: Folded[] = []
  const trackParent = createHiddenParentTracker()
  let pending: TextPart[] = []
  let last: Folded | null = null
  for (const [index, message] of messages.entries()) {
    const { info } = message
    // The tracker must see every message in order, hence the call even where the parent goes
    // unused; its -1 finds nothing in the array.
    const parent = messages[trackParent(message, index)]
    if (info.role === 'user') {
      last = { message, context: pending }
      folded.push(last)
      pending = []
    } else if (!hasHiddenRole(info)) {
      if (parent && hasHiddenRole(parent.info)) folded.push({ message: parent, context: [] })
      folded.push({ message, context: [] })
      last = null
    } else if (info.role === 'synthetic') {
      const part = toContextPart(info)
      // After a prompt with id 3, context 1 sorts before it and joins it, while context 5 waits
      // for the next prompt.
      if (part && last && compareIds(info.id, last.message.info.id) < 0) {
        last.context = [...last.context, part].sort((one, other) => compareIds(one.messageID, other.messageID))
      } else if (part) pending.push(part)
    }
  }
  return folded.map(withContext)
}

function toContextPart(info: SyntheticMessage): TextPart | null {
  // Asks has, not get, because null is a kept answer too: this message is no context.
  if (!contextParts.has(info)) {
    const { id, sessionID, text, metadata, time } = info
    const part: TextPart = {
      id: `${id}:context`,
      sessionID,
      messageID: id,
      type: 'text',
      text,
      metadata,
      time: { start: time.created, end: time.created },
    }
    contextParts.set(info, readContextPayload(part) ? part : null)
  }
  return contextParts.get(info) ?? null
}

function withContext({ message, context }: Folded): MessageWithParts {
  if (context.length === 0) return message
  const known = prompts.get(message)
  // The context can change while the prompt's message stays the same, so the kept copy holds only
  // for equal items.
  if (known && hasSameItems(known.context, context)) return known.prompt
  const prompt = { info: message.info, parts: [...context, ...message.parts] }
  prompts.set(message, { context, prompt })
  return prompt
}
