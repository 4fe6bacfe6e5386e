import { type FocusEvent, type KeyboardEvent, useEffect, useRef } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { operatingSystem } from '../../runtime/platform'
import { eventKeyForShortcut } from '../../shell/shortcuts/event-keys'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { keepFocus } from '../../ui/keep-focus'
import '../../ui/popups/popups.css'

export type LargePasteChoice = 'attach' | 'inline'

type LargeTextPasteOfferProps = {
  takeFocus: boolean
  /** Not explicit: the user went elsewhere without answering. */
  onChoose(choice: LargePasteChoice, explicit: boolean): void
  /** The user typed on instead of answering. */
  onTypeThrough(character: string): void
}

/** In milliseconds. */
const doubleClickTime = 700

/** Asks, above its positioned parent, what shall become of a long text that was pasted. */
export function LargeTextPasteOffer({ takeFocus, onChoose, onTypeThrough }: LargeTextPasteOfferProps) {
  const { t } = useI18n()
  const attachRef = useRef<HTMLButtonElement>(null)
  const inlineRef = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (takeFocus) attachRef.current?.focus({ preventScroll: true })
  }, [takeFocus])

  const handleKeyDown = (event: KeyboardEvent) => {
    if (isImeComposing(event)) return
    const { key } = event
    // What Windows reports as Control with Alt, and a Mac as Alt alone, writes further characters, such as "@".
    const isAltGraph = event.getModifierState('AltGraph')
    const isAlt = event.altKey && !isAltGraph && operatingSystem() !== 'darwin'
    const command = !isAltGraph && (event.ctrlKey || event.metaKey) && eventKeyForShortcut(event.nativeEvent).toLowerCase()
    // The message has the focus by the time that the browser pastes the next text.
    if (command === 'v') return onChoose('inline', true)
    const isInline = document.activeElement === inlineRef.current
    if (key === 'ArrowLeft' || key === 'ArrowRight' || key === 'Tab') (isInline ? attachRef : inlineRef).current?.focus()
    else if (key === 'Enter' || key === ' ') onChoose(isInline ? 'inline' : 'attach', true)
    else if (key === 'Escape') onChoose('inline', true)
    else if (command === 'z') {
      onChoose('inline', true)
      document.activeElement?.dispatchEvent(new window.KeyboardEvent('keydown', event.nativeEvent))
    } else if ([...key].length === 1 && command === false && !isAlt) onTypeThrough(key)
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  // Under a press the text would move what is pressed, or be selected. So it comes when that is over.
  const isPressed = useRef(false)
  const hasLeft = useRef(false)
  useEffect(() => {
    const listening = new AbortController()
    const { signal } = listening
    const release = () => {
      isPressed.current = false
      if (!hasLeft.current) return
      onChoose('inline', false)
      // The rest of a double click would select other words than its beginning has met.
      const rest = AbortSignal.timeout(doubleClickTime)
      window.addEventListener('mousedown', (event) => event.detail > 1 && event.preventDefault(), { capture: true, signal: rest })
    }
    window.addEventListener('mousedown', () => void (isPressed.current = true), { capture: true, signal })
    for (const type of ['mouseup', 'dragend', 'contextmenu']) window.addEventListener(type, release, { signal })
    return () => listening.abort()
  }, [onChoose])

  const handleBlur = ({ currentTarget, relatedTarget }: FocusEvent) => {
    if (!takeFocus || currentTarget.contains(relatedTarget) || !document.hasFocus()) return
    if (isPressed.current) hasLeft.current = true
    else onChoose('inline', false)
  }

  return (
    <div
      role="group"
      data-takes-letters
      aria-label={t('chat.chatInput.largeTextPaste.title')}
      className={mergeClassNames(
        'mv-glass-popover absolute start-0 bottom-full z-50 mb-2 rounded-lg text-ui shadow-popup',
        'flex max-w-full flex-wrap items-center gap-1.5 p-1.5 ps-3',
      )}
      onMouseDown={keepFocus}
      onKeyDown={handleKeyDown}
      onBlur={handleBlur}
    >
      <span aria-hidden="true" className="me-1.5 text-muted-foreground">
        {t('chat.chatInput.largeTextPaste.title')}
      </span>
      <Button ref={attachRef} variant="secondary" size="sm" onClick={() => onChoose('attach', true)}>
        <Icon name="attachment-2" className="size-3.5" />
        {t('chat.chatInput.largeTextPaste.attach')}
      </Button>
      <Button ref={inlineRef} variant="ghost" size="sm" onClick={() => onChoose('inline', true)}>
        {t('chat.chatInput.largeTextPaste.inline')}
      </Button>
    </div>
  )
}
