/*
 * Draws a text area either bare or in a frame with a handle that changes its height. A press on
 * the handle goes to `resize`, which measures frame and text area once; `followDrag` then reports
 * each move, and the new height is kept in state and set on the frame. Until the first drag there
 * is no such height and the content decides.
 */
import { useRef, useState, type ComponentProps, type PointerEvent } from 'react'
import { useI18n } from '../i18n/i18n-provider'
import { mergeClassNames } from './class-names'
import { pressIntoField } from './field-box'
import { growWithText } from './grow-with-text'
import { ScrollableOverlay } from './scrolling/scroll-area'
import { useSharedRef } from './shared-ref'

type TextareaProps = ComponentProps<'textarea'> & {
  /** A bare text area that grows with its text, without frame and footer. */
  simple?: boolean
  /** Classes of the frame. */
  outerClassName?: string
  /**
   * Colours the frame's border and sets `aria-invalid`; the simple text area ignores it.
   */
  hasError?: boolean
}

/** Prompts, paths and code are typed here, so the browser neither corrects nor completes unless it is asked to. */
const plainTyping = { spellCheck: false, autoComplete: 'off', autoCorrect: 'off', autoCapitalize: 'off' }

/** Text of several lines. */
export function Textarea({ simple = false, ...props }: TextareaProps) {
  // The two are different components, so changing `simple` later mounts a new element, and text
  // held only by the old one is lost.
  return simple ? <SimpleTextarea {...props} /> : <FramedTextarea {...props} />
}

Textarea.displayName = 'Textarea'

/**
 * `hasError` is taken out here so that it isn't passed on with the other props. Those come after
 * `plainTyping`, so a caller can turn spell checking back on.
 */
function SimpleTextarea({ ref, className, hasError: _error, ...textareaProps }: TextareaProps) {
  return (
    <ScrollableOverlay
      as="textarea"
      ref={useSharedRef(growWithText, ref)}
      disableHorizontal
      fillContainer={false}
      className={mergeClassNames(
        'field-sizing-content w-full resize-none bg-transparent text-ui outline-none disabled:cursor-not-allowed disabled:opacity-50',
        className,
      )}
      {...plainTyping}
      {...textareaProps}
    />
  )
}

/** The text never has less room than this, in pixels. A larger minimum of the text area's own classes wins. */
const leastTextHeight = 82

/**
 * A minimum of 120px gives 120 and one of 40px gives 82. A computed `auto` parses to NaN and gives
 * 82 as well.
 */
function readLeastTextHeight(textarea: HTMLTextAreaElement): number {
  const ownMinimum = parseFloat(getComputedStyle(textarea).minHeight)
  return Number.isFinite(ownMinimum) ? Math.max(leastTextHeight, ownMinimum) : leastTextHeight
}

function FramedTextarea({ className, outerClassName, disabled, hasError = false, ref, ...textareaProps }: TextareaProps) {
  const { t } = useI18n()
  const fieldRef = useRef<HTMLDivElement>(null)
  const textareaRef = useRef<HTMLTextAreaElement>(null)
  const ownRef = useSharedRef(textareaRef, growWithText)
  // Undefined until the first drag, which leaves the frame's height to its content.
  const [height, setHeight] = useState<number>()

  const resize = (press: PointerEvent<HTMLElement>) => {
    const [field, textarea] = [fieldRef.current, textareaRef.current]
    if (!field || !textarea) return
    // Measured once per press, since every move is counted from the same start.
    const startHeight = field.offsetHeight
    // What the frame needs besides the text, such as its footer, is added to the minimum. With a
    // frame of 130 and a text area of 110 the least is 82 + 20 = 102, so dragging up by 50 stops
    // at 102 instead of 80.
    const least = readLeastTextHeight(textarea) + Math.max(0, startHeight - textarea.offsetHeight)
    followDrag(press, (moved) => setHeight(Math.max(least, startHeight + moved)))
  }

  // Once a height is set, `h-0` takes the text area's own height away and `grow` lets it fill what
  // the frame has left. A disabled text area turns off pointer events for the whole frame, and so
  // for the handle.
  return (
    <div
      ref={fieldRef}
      data-invalid={hasError || undefined}
      className={mergeClassNames(
        'mv-surface-elevated mv-raised mv-field flex min-h-min flex-col rounded-md border border-border bg-elevated text-ui text-foreground',
        'hover:border-border-strong has-[textarea:focus-visible]:border-focus data-invalid:border-error dark:border-border-strong',
        'has-[textarea:disabled]:pointer-events-none has-[textarea:disabled]:opacity-50',
        outerClassName,
      )}
      style={{ height }}
      onMouseDown={pressIntoField}
    >
      <textarea
        ref={useSharedRef(ownRef, ref)}
        data-slot="textarea"
        disabled={disabled}
        aria-invalid={hasError || undefined}
        className={mergeClassNames(
          'min-h-[82px] w-full grow resize-none bg-transparent px-2.5 pt-1.5 outline-none disabled:text-muted-foreground',
          height !== undefined && 'h-0',
          className,
        )}
        {...plainTyping}
        {...textareaProps}
      />
      <div data-textarea-footer className="flex shrink-0 items-end justify-end">
        <TextareaResizeHandle onResizeStart={resize} ariaLabel={t('textarea.resizeHandleAria')} />
      </div>
    </div>
  )
}

/** Reports how far the pointer has moved down since it was pressed, until it is let go. */
function followDrag(press: PointerEvent<HTMLElement>, onMove: (moved: number) => void): void {
  const handle: HTMLElement = press.currentTarget
  const start = press.clientY
  const listening = new AbortController()
  const { signal } = listening
  // Cancelling the pointerdown also suppresses the mousedown that would follow it, which would
  // otherwise bubble to the frame's `pressIntoField`.
  press.preventDefault()
  // With the pointer captured, moves and the release arrive at the handle even when the pointer
  // has left it.
  handle.setPointerCapture(press.pointerId)
  handle.addEventListener('pointermove', (event) => onMove(event.clientY - start), { signal })
  handle.addEventListener('pointerup', () => listening.abort(), { signal })
  // A cancelled pointer sends no pointerup. Either one removes all three listeners through the
  // shared signal, and the last height stays.
  handle.addEventListener('pointercancel', () => listening.abort(), { signal })
}

type TextareaResizeHandleProps = { onResizeStart: (press: PointerEvent<HTMLElement>) => void; ariaLabel: string }

/** The grip in the corner of a text area. The place that takes the pointer is larger than what shows. */
function TextareaResizeHandle({ onResizeStart, ariaLabel }: TextareaResizeHandleProps) {
  // The pseudo-element reaches 6px beyond the 16px grip on each side, which makes 28px to press.
  // `touch-none` keeps a finger's drag from scrolling the page instead.
  return (
    <div
      role="separator"
      aria-orientation="horizontal"
      aria-label={ariaLabel}
      onPointerDown={onResizeStart}
      className={
        'relative size-4 shrink-0 cursor-ns-resize touch-none text-muted-foreground ' +
        "select-none before:absolute before:-inset-1.5 before:content-['']"
      }
    >
      <svg viewBox="0 0 16 16" aria-hidden="true" className="size-4 fill-none stroke-current rtl:-scale-x-100">
        <path d="M12 6l-6 6M12 9.5L9.5 12" strokeLinecap="round" />
      </svg>
    </div>
  )
}
