import { useRef, useState } from 'react'
import { withPlainLineEnds } from '../../lib/line-ends'
import { mergeClassNames } from '../../ui/class-names'
import { growWithText } from '../../ui/grow-with-text'
import { isImeComposing } from '../../ui/ime-composing'

type CommandFieldProps = {
  value: string
  /** Runs when the field is left with another text. When it answers false, what was typed stays. */
  onCommit: (text: string) => Promise<boolean>
  canBeEmpty?: boolean
  autoFocus?: boolean
  placeholder?: string
  className?: string
  'aria-label': string
}

/** A shell command, possibly of several lines. Enter saves it, Shift+Enter begins a new line, Escape takes the change back. */
export function CommandField({ value, onCommit, canBeEmpty = false, className, ...field }: CommandFieldProps) {
  const [draft, setDraft] = useState<string | null>(null)
  const [isSaving, setSaving] = useState(false)
  const isTakenBack = useRef(false)
  const commit = async () => {
    const typed = isTakenBack.current ? value : (draft ?? value)
    // The field itself changes line ends.
    const isSame = withPlainLineEnds(typed).trim() === withPlainLineEnds(value).trim()
    const text = isSame ? value : typed.trim()
    isTakenBack.current = false
    if (text === '' && !canBeEmpty) return setDraft(null)
    setSaving(true)
    if ((isSame && !canBeEmpty) || (await onCommit(text))) setDraft(null)
    setSaving(false)
  }
  return (
    <textarea
      ref={growWithText}
      rows={1}
      dir="ltr"
      spellCheck={false}
      autoComplete="off"
      autoCapitalize="off"
      value={draft ?? value}
      readOnly={isSaving}
      className={mergeClassNames(
        'field-sizing-content min-h-7 min-w-0 flex-[1_1_16rem] resize-none rounded-md border border-transparent bg-transparent px-2 py-1',
        'font-mono text-code outline-none hover:border-border focus:border-focus focus:bg-elevated',
        className,
      )}
      onChange={(event) => setDraft(event.target.value)}
      onBlur={() => !isSaving && void commit()}
      onKeyDown={(event) => {
        if (isImeComposing(event)) return
        const isEnd = event.key === 'Enter' && !event.shiftKey
        if (!isEnd && event.key !== 'Escape') return
        event.preventDefault()
        // The key would close the whole screen.
        event.stopPropagation()
        isTakenBack.current = event.key === 'Escape'
        event.currentTarget.blur()
      }}
      {...field}
    />
  )
}
