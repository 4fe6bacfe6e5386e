import { useEffect, useEffectEvent, type KeyboardEvent, type ReactNode } from 'react'
import { isFingerAtWork } from './finger-at-work'
import { IconButton } from './icon-button'
import { isPlainEscape } from './list-keys'
import { openLayers } from './open-layers'
import { useToastPlace } from './toast-place'

/** The page and the chat that it covers lie in the same place, with lists and requests of their own. */
const layersAbove = `:is(${openLayers}):not(main *)`

type FullPageProps = {
  title: string
  /** What the way back is called. */
  backLabel: string
  /** The page itself has the focus at first, where nothing on it asks for it. */
  isFocused?: boolean
  /** It has several columns. */
  isWide?: boolean
  /** Beside the title. */
  actions?: ReactNode
  onLeave: () => void
  onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void
  children: ReactNode
}

const focusAtFirst = (page: HTMLElement | null) => {
  if (!page || page.contains(document.activeElement)) return
  page.focus()
  // It asked for the focus in vain while the palette that led here was still open.
  const search = page.querySelector<HTMLInputElement>('[role="searchbox"]')
  if (!search || isFingerAtWork()) return
  search.focus()
  search.select()
}

/** A page in the place of the chat. Escape leaves it. What stands in its column has `px-page`, inside of what scrolls. */
export function FullPage({ title, backLabel, isFocused = false, isWide = false, actions, onLeave, onKeyDown, children }: FullPageProps) {
  const pageHead = actions ? 'controls' : 'title'
  useEffect(() => {
    useToastPlace.setState({ pageHead })
    return () => useToastPlace.setState({ pageHead: undefined })
  }, [pageHead])
  const leaveByEscape = (event: KeyboardEvent | globalThis.KeyboardEvent) => {
    if (event.defaultPrevented || !isPlainEscape(event)) return
    event.preventDefault()
    onLeave()
  }
  // What had the focus may be gone, such as the button that has made the first entry of a list.
  const handleLostKey = useEffectEvent((event: globalThis.KeyboardEvent) => {
    if (event.target === document.body && !document.querySelector(layersAbove)) leaveByEscape(event)
  })
  useEffect(() => {
    const listener = (event: globalThis.KeyboardEvent) => handleLostKey(event)
    document.addEventListener('keydown', listener)
    return () => document.removeEventListener('keydown', listener)
  }, [])
  return (
    <section
      ref={isFocused ? focusAtFirst : undefined}
      aria-label={title}
      tabIndex={-1}
      className="@container flex min-h-0 grow flex-col outline-none"
      onKeyDown={(event) => {
        onKeyDown?.(event)
        leaveByEscape(event)
      }}
    >
      <header className={`flex h-11 shrink-0 items-center gap-2 pointer-coarse:h-13 ${isWide ? 'px-4' : 'px-page'}`}>
        <IconButton
          icon="arrow-left"
          label={backLabel}
          // The arrow itself stands at the edge of what is below.
          className="-ms-2 pointer-coarse:-ms-3.5 pointer-coarse:size-touch"
          onClick={onLeave}
        />
        <h1 className="min-w-0 grow truncate text-ui-header font-semibold">
          <bdi>{title}</bdi>
        </h1>
        {actions}
      </header>
      {children}
    </section>
  )
}
