import { useState } from 'react'
import { mergeClassNames } from '../../ui/class-names'
import { useOutbox } from './outbox'

function findSentWords(sessionId: string): string | undefined {
  const { messages } = useOutbox.getState()
  return messages.findLast(({ draft, target }) => (draft?.sessionId ?? target.identity.sessionId) === sessionId)?.content.text.trim()
}

/** What was just sent, in the place of a transcript that is still being fetched. Whoever does not see it writes it again. */
export function SentWords({ sessionId }: { sessionId: string }) {
  const [words] = useState(() => findSentWords(sessionId))
  return (
    words && (
      <div className="chat-message-column flex justify-end pt-5">
        <p
          dir="auto"
          // The transcript draws it at the same place and size (`.mv-prompt` in messages.css).
          className={mergeClassNames(
            'line-clamp-6 max-w-[85%] rounded-[14px] rounded-ee-sm bg-chat-user-message px-3.5 py-2.5 wrap-anywhere whitespace-pre-wrap',
            'text-[length:calc(var(--text-markdown)*0.9334)] leading-[1.5715]',
          )}
        >
          {words}
        </p>
      </div>
    )
  )
}
