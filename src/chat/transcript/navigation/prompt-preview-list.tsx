/*
 * Draws a window of rows of one fixed height, moved by a translate instead of a scroll. The
 * selection belongs to the parent: pointer and wheel report through `onSelect`, and the new
 * selection comes back as a prop from which the offset is worked out during render. Only that
 * offset, the row last pointed at and the unused part of a wheel turn are kept here.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { mergeClassNames } from '../../../ui/class-names'
import { keepFocus } from '../../../ui/keep-focus'
import type { PromptItem } from './prompt-previews'
import { drawnIndexes, edgeMask, previewOffset, previewRowHeight } from './rail-geometry'

type PromptPreviewListProps = {
  items: readonly PromptItem[]
  selection: number
  activeIndex: number
  /** How many of them show at a time. */
  rows: number
  onSelect(index: number): void
  onChoose(index: number): void
}

/** The prompts around the one that the rail points at. The rail says the same to assistive technology. */
export function PromptPreviewList({ items, selection, activeIndex, rows, onSelect, onChoose }: PromptPreviewListProps) {
  const { t } = useI18n()
  const ref = useRef<HTMLDivElement>(null)
  // The row under the pointer stays there; the list moves for the rail, the keys and the wheel.
  const [pointedAt, setPointedAt] = useState<number | null>(null)
  const [held, setHeld] = useState<number | null>(null)
  // With 20 prompts and 7 rows, opening at 10 centres it at 364; a key press to 13 then moves to
  // 416, just enough to keep one row below it in view.
  const offset = held !== null && pointedAt === selection ? held : previewOffset(selection, held, rows, items.length)
  // Set during render, so React renders again before it paints; this ends once the offset equals
  // the held one.
  if (offset !== held) setHeld(offset)

  const step = useEffectEvent((steps: number) => {
    // Otherwise the list would stand still whenever the wheel brings the selection back to the row
    // last pointed at.
    setPointedAt(null)
    onSelect(selection + steps)
  })
  useEffect(() => {
    const list = ref.current!
    // Pixels not yet spent on a step: two turns of 30 make one step of 52 and leave 8.
    let turned = 0
    const turn = (event: WheelEvent) => {
      event.preventDefault()
      turned += event.deltaY
      const steps = Math.trunc(turned / previewRowHeight)
      turned -= steps * previewRowHeight
      if (steps !== 0) step(steps)
    }
    // Must not be passive, or `preventDefault` would have no effect and the page could scroll too.
    list.addEventListener('wheel', turn, { passive: false })
    return () => list.removeEventListener('wheel', turn)
  }, [])

  const maskImage = edgeMask(offset > 0, offset < (items.length - rows) * previewRowHeight, 10)
  return (
    <div ref={ref} aria-hidden="true" className="pointer-events-auto absolute end-full top-1/2 -translate-y-1/2 pe-1">
      <div className="w-[min(20rem,100cqw-6rem)] rounded-xl bg-popover p-1 shadow-popup transition-opacity starting:opacity-0">
        <div className="overflow-clip" style={{ height: rows * previewRowHeight, maskImage }}>
          <div className="relative transition-[translate] duration-200 ease-out" style={{ translate: `0 ${-offset}px` }}>
            {drawnIndexes(Math.floor(offset / previewRowHeight), rows, items.length).map((index) => (
              <div
                key={items[index]!.turnId}
                title={index === activeIndex ? t('chat.promptNavigator.currentPrompt') : undefined}
                className="absolute inset-x-0 py-px"
                style={{ top: index * previewRowHeight, height: previewRowHeight }}
                onMouseMove={() => {
                  // Set together with the selection, so that one render sees both and holds the
                  // offset.
                  setPointedAt(index)
                  onSelect(index)
                }}
                // The rail keeps the focus, or the list would close before the click.
                onMouseDown={keepFocus}
                onClick={() => onChoose(index)}
              >
                <div
                  className={mergeClassNames(
                    'flex h-full cursor-default items-center rounded-lg px-2.5 text-muted-foreground',
                    index === selection && 'bg-hover text-foreground',
                    index === activeIndex && 'bg-selection text-selection-foreground',
                  )}
                >
                  <span dir="auto" className="line-clamp-2 wrap-anywhere">
                    {items[index]!.preview || t('chat.timeline.noTextContent')}
                  </span>
                </div>
              </div>
            ))}
          </div>
        </div>
      </div>
    </div>
  )
}
