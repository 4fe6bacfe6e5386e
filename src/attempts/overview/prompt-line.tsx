/*
 * Shows a text on one line and lets a link open and close it in place. The link depends on the
 * text alone, not on the measured width.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { LinkButton } from '../../ui/link-button'

const shortest = 140

/** What the attempts were asked for, on one line until somebody wants to read it. */
export function PromptLine({ text }: { text: string }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  // 140 characters still count as short, 141 do not. A line break makes even a short text long,
  // since the closed line cannot show it.
  const isLong = text.length > shortest || text.includes('\n')
  return (
    <div className="flex min-w-0 items-baseline gap-2 text-muted-foreground">
      <p
        dir="auto"
        className={isOpen ? 'max-h-64 min-w-0 flex-1 overflow-y-auto wrap-anywhere whitespace-pre-wrap' : 'min-w-0 flex-1 truncate'}
      >
        {text}
      </p>
      {isLong && (
        <LinkButton aria-expanded={isOpen} className="shrink-0 text-meta" onClick={() => setOpen(!isOpen)}>
          {t(`multirun.overview.prompt.${isOpen ? 'collapse' : 'expand'}`)}
        </LinkButton>
      )}
    </div>
  )
}
