/*
 * Renders the short texts in the body of a tool call: a muted note, and an error box that turns
 * into such a note when the call was halted.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { ToolHalt } from '../../../runtime/opencode/records'
import { interruptedError } from '../../../sync/messages/merge-parts'

export function BodyNote({ children }: { children: ReactNode }) {
  return <p className="flex min-h-9 items-center gap-2 px-3 py-1.5 text-muted-foreground wrap-anywhere">{children}</p>
}

/** Why a call came to nothing. That somebody did not allow it, or stopped it, is no error. */
export function ErrorBox({ error, halt }: { error: string; halt?: ToolHalt }) {
  const { t } = useI18n()
  // Only the exact interruptedError text is swapped for a translation; any other error shows as it
  // came. This happens before the halt is looked at, so both forms get it.
  const text = error === interruptedError ? t('chat.toolPart.interrupted') : error
  if (halt) return <BodyNote>{text}</BodyNote>
  return (
    <div className="flex max-h-60 gap-2 overflow-y-auto bg-error-background px-3 py-2 text-error">
      <span className="shrink-0 font-medium">{t('chat.toolPart.error')}</span>
      <bdi className="min-w-0 whitespace-pre-wrap wrap-anywhere">{text}</bdi>
    </div>
  )
}
