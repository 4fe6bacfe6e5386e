import { type ComposerContent, noContent } from '../../chat/composer/content/composer-content'
import { contextDraftFromPayload } from '../../chat/context/context-drafts'
import { readContextPayload } from '../../chat/context/context-payload'
import { createMessageId } from '../../lib/message-id'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { toRestoredAttachment } from '../../sessions/drafts/composer-input-store'
import { listPromptMessages, readHiddenTexts } from '../../sessions/sending/prompt-messages'
import { readTypedPrompt } from '../../sessions/sending/typed-prompt'

const messagesPerPage = 100

export async function readAllMessages({ id, directory }: SessionRecord): Promise<MessageWithParts[]> {
  const messages: MessageWithParts[] = []
  for (let cursor: string | undefined; ;) {
    const page = await opencodeClient.getSessionMessages(id, { limit: messagesPerPage, cursor }, directory)
    messages.unshift(...page.items)
    cursor = page.cursor.next
    if (!cursor) return messages
  }
}

/** What a session began with, as it would be sent again. Null: it has no prompt. */
export async function readFirstPrompt(session: SessionRecord): Promise<{ messageId: string; content: ComposerContent } | null> {
  const messages = await readAllMessages(session)
  const prompt = messages.find(({ info }) => info.role === 'user')
  if (!prompt) return null
  const { text, files } = readTypedPrompt(prompt.info, prompt.parts)
  const context = listPromptMessages(
    messages.map(({ info }) => info),
    prompt.info.id,
  ).slice(0, -1)
  const drafts = context.flatMap((message) => {
    const payload = readContextPayload(message)
    const draft = payload && contextDraftFromPayload(payload)
    return draft ? { ...draft, id: createMessageId('draft') } : []
  })
  const attachments = files.map(({ url, mime, filename = 'attachment' }) => toRestoredAttachment({ url, mimeType: mime, filename }))
  const syntheticParts = readHiddenTexts(context).map((hidden) => ({ text: hidden, synthetic: true as const }))
  return { messageId: prompt.info.id, content: { ...noContent, text, attachments, drafts, syntheticParts } }
}
