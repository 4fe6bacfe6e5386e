/*
 * Cuts a long error to its first line and puts a button below to show the rest. The caller's
 * render function draws whichever text is current, and a short text goes to it untouched, without
 * wrapper or button.
 */
import { type ReactNode, useId, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { LinkButton } from '../../../ui/link-button'
import { growDownwards } from './grow-downwards'

/**
 * Also bounds the preview when the text has no line break at all.
 */
const previewLength = 400

/** Null for a text that is not worth cutting. */
function previewOf(text: string): string | null {
  // Leading blank lines go first, else the first line could be empty. `split` returns at least one
  // item, so the assertion holds even for an empty text.
  const beginning = text.trimStart().slice(0, previewLength).split('\n')[0]!
  // More than 80 characters must be hidden to make a button worthwhile. One line of 450 loses only
  // 50 and is shown whole; "Failed." followed by a page of HTML becomes "Failed…", its full stop
  // giving way to the ellipsis.
  return text.trimEnd().length - beginning.length > 80 ? `${beginning.trimEnd().replace(/[.…]+$/, '')}…` : null
}

type LongErrorTextProps = { text: string; children(text: string): ReactNode }

/** Shows the first line of an error that may be a whole page long. */
export function LongErrorText({ text, children }: LongErrorTextProps) {
  const { t } = useI18n()
  const id = useId()
  // Holds the opened text itself and not a flag, so a different error in the same place starts as
  // a preview.
  const [expandedText, setExpandedText] = useState<string | null>(null)
  const preview = previewOf(text)
  if (preview === null) return children(text)
  const isExpanded = expandedText === text
  return (
    <div aria-live="off">
      <div id={id} tabIndex={isExpanded ? 0 : undefined} className={isExpanded ? 'max-h-96 overflow-y-auto' : undefined}>
        {children(isExpanded ? text : preview)}
      </div>
      <LinkButton
        isAlone
        aria-expanded={isExpanded}
        aria-controls={id}
        className="mt-1 text-meta text-muted-foreground"
        onClick={({ currentTarget }) => {
          // Has to come before the state change, as it measures where the block's top is while the
          // preview is still shown.
          if (!isExpanded) growDownwards(currentTarget.parentElement)
          setExpandedText(isExpanded ? null : text)
        }}
      >
        {t(isExpanded ? 'chat.longError.collapse' : 'chat.longError.expand')}
      </LinkButton>
    </div>
  )
}
