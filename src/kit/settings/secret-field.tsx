import type { ClipboardEvent, ComponentProps } from 'react'
import { mergeClassNames } from '../../ui/class-names'
import { growWithText } from '../../ui/grow-with-text'
import { isImeComposing } from '../../ui/ime-composing'

/** Password managers would offer to keep or fill it. */
const leftAlone = { 'data-bwignore': 'true', 'data-1p-ignore': 'true', 'data-lpignore': 'true' }

/** A key copied with the end of its line would be another one, and covered, nobody sees that. Those of several lines need their last end. */
function pasteLine(event: ClipboardEvent): void {
  const text = event.clipboardData.getData('text/plain')
  const line = text.replace(/[\r\n]+$/, '')
  if (line === text || /[\r\n]/.test(line)) return
  event.preventDefault()
  document.execCommand('insertText', false, line)
}

/**
 * A key or token, covered unless it is revealed. A password field would strip the line breaks that some keys have. Enter still sends
 * the form, if there is one, and only Shift+Enter breaks the line.
 */
export function SecretField({ isRevealed = false, className, onKeyDown, ...props }: ComponentProps<'textarea'> & { isRevealed?: boolean }) {
  return (
    <textarea
      ref={growWithText}
      rows={1}
      dir="ltr"
      spellCheck={false}
      autoComplete="off"
      autoCapitalize="off"
      autoCorrect="off"
      className={mergeClassNames(
        'mv-surface-elevated mv-raised mv-field field-sizing-content max-h-32 min-h-8 w-full min-w-0 resize-none rounded-md border border-border bg-elevated',
        'px-2.5 py-1.5 font-mono text-code outline-none hover:border-border-strong focus-visible:border-focus aria-invalid:border-error disabled:opacity-50 pointer-coarse:min-h-touch',
        !isRevealed && '[-webkit-text-security:disc] placeholder:[-webkit-text-security:none]',
        className,
      )}
      onKeyDown={(event) => {
        onKeyDown?.(event)
        if (event.defaultPrevented || event.key !== 'Enter' || event.shiftKey || isImeComposing(event)) return
        event.preventDefault()
        event.currentTarget.form?.requestSubmit()
      }}
      onPaste={pasteLine}
      {...leftAlone}
      {...props}
    />
  )
}
