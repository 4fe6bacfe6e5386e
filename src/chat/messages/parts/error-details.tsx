/*
 * Folds the raw body of a failed request behind a link button. The state is local and starts
 * closed, so a row that mounts again is closed again.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { LinkButton } from '../../../ui/link-button'

/**
 * Keeps the body's own line breaks, yet wraps long unbroken strings. A taller body scrolls, and
 * the `pre` can be focused so that the keyboard can scroll it.
 */
const bodyClasses =
  'mt-1.5 max-h-60 overflow-auto rounded-md border bg-background p-2 font-mono text-meta wrap-anywhere whitespace-pre-wrap text-foreground'

/** What a server answered, for those who want to know. */
export function ErrorDetails({ body, className }: { body: string; className?: string }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  return (
    <div className={className}>
      <LinkButton isAlone aria-expanded={isOpen} className="text-meta text-muted-foreground" onClick={() => setOpen(!isOpen)}>
        {t(isOpen ? 'chat.errorDetails.hide' : 'chat.errorDetails.show')}
      </LinkButton>
      {isOpen && (
        <pre dir="ltr" tabIndex={0} className={bodyClasses}>
          {body}
        </pre>
      )}
    </div>
  )
}
