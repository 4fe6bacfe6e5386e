import type { KeyboardEvent, ReactNode } from 'react'
import { IconButton } from './icon-button'
import { isPlainEscape } from './list-keys'

type FullPageProps = {
  title: string
  /** What the way back is called. */
  backLabel: string
  /** The way back has the focus at first, where nothing on the page asks for it. */
  isBackFocused?: boolean
  /** It has several columns. */
  isWide?: boolean
  /** Beside the title. */
  actions?: ReactNode
  onLeave: () => void
  onKeyDown?: (event: KeyboardEvent<HTMLElement>) => void
  children: ReactNode
}

/** A page in the place of the chat. Escape leaves it. */
export function FullPage({ title, backLabel, isBackFocused = false, isWide = false, actions, onLeave, onKeyDown, children }: FullPageProps) {
  const handleKey = (event: KeyboardEvent<HTMLElement>) => {
    onKeyDown?.(event)
    if (event.defaultPrevented || !isPlainEscape(event)) return
    event.preventDefault()
    onLeave()
  }
  return (
    <section aria-label={title} className="@container flex min-h-0 grow flex-col" onKeyDown={handleKey}>
      <div className={`mx-auto flex min-h-0 w-full grow flex-col ${isWide ? '' : 'max-w-4xl px-2'}`}>
        <header className="flex h-11 shrink-0 items-center gap-2 px-2">
          {/* At the other end notices would lie over it, such as the one about what was just archived. */}
          <IconButton
            icon="arrow-left"
            label={backLabel}
            autoFocus={isBackFocused}
            className="pointer-coarse:size-touch"
            onClick={onLeave}
          />
          <h1 className="min-w-0 grow truncate text-ui-header font-semibold"><bdi>{title}</bdi></h1>
          {actions}
        </header>
        {children}
      </div>
    </section>
  )
}
