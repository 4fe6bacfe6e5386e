import { Command as BaseCommand } from 'cmdk'
import { createContext, useContext, type ComponentProps } from 'react'
import { mergeClassNames } from '../class-names'
import { isFingerAtWork } from '../finger-at-work'
import { GradualChildren } from '../gradual-children'
import { Icon } from '../icons/icon'
import { isImeComposing } from '../ime-composing'
import { keepFocus } from '../keep-focus'
import { forwardListKeys } from '../list-keys'
import { ScrollableOverlay, type ScrollableOverlayOptions } from '../scrolling/scroll-area'

/**
 * The library names the highlighted item to assistive technology only once an arrow key was pressed, and after each letter it
 * scrolls to the one from before. But Enter runs the highlighted one, from the start.
 */
function followHighlighted(command: HTMLElement | null): (() => void) | undefined {
  if (!command) return undefined
  const follow = () => {
    const item = command.querySelector('[cmdk-item][aria-selected="true"]')
    const field = command.querySelector('[cmdk-input]')
    if (!item || field?.getAttribute('aria-activedescendant') === item.id) return
    field?.setAttribute('aria-activedescendant', item.id)
    // Nothing moves under the mouse.
    if (!item.matches(':hover')) item.scrollIntoView({ block: 'nearest' })
  }
  const observer = new MutationObserver(follow)
  observer.observe(command, { subtree: true, childList: true, attributeFilter: ['aria-selected', 'aria-activedescendant'] })
  follow()
  return () => observer.disconnect()
}

/** When several items go at once, the library may lose the highlighted one. Enter would do nothing then. */
function keepHighlighted(command: HTMLElement | null): (() => void) | undefined {
  if (!command) return undefined
  const stopFollowing = followHighlighted(command)
  const observer = new MutationObserver(() => {
    const isLost = !command.querySelector('[cmdk-item][aria-selected="true"]')
    if (!isLost || !command.querySelector('[cmdk-item]:not([aria-disabled="true"])')) return
    command.dispatchEvent(new KeyboardEvent('keydown', { key: 'Home', bubbles: true, cancelable: true }))
  })
  observer.observe(command, { subtree: true, childList: true })
  return () => {
    observer.disconnect()
    stopFollowing?.()
  }
}

/** The item that is highlighted when the list opens. Callers scroll to it, so it must be there. */
const StartValueContext = createContext<string | undefined>(undefined)

/** A search field over a list that follows it. With `shouldFilter` false the caller does the filtering. */
export function Command({ className, style, ...props }: ComponentProps<typeof BaseCommand>) {
  return (
    <StartValueContext value={props.value ?? props.defaultValue}>
      <BaseCommand
        // Whoever gives the value says which one it is.
        ref={props.value === undefined ? keepHighlighted : followHighlighted}
        data-slot="command"
        // The keys of lists are the same everywhere (list-keys.ts); K and J belong to shortcuts and text fields.
        vimBindings={false}
        className={mergeClassNames(
          'mv-surface-elevated flex size-full flex-col overflow-hidden rounded-lg bg-elevated text-ui outline-none',
          className,
        )}
        style={{ color: 'var(--surface-elevated-foreground)', ...style }}
        {...props}
      />
    </StartValueContext>
  )
}

/** A finger goes through the list first, which the keyboard of the screen would cover. */
export function CommandInput({ className, autoFocus, onKeyDown, ...props }: ComponentProps<typeof BaseCommand.Input>) {
  return (
    <div data-slot="command-input-wrapper" className="flex h-9 shrink-0 items-center gap-2 border-b border-border px-3">
      <Icon name="search" className="text-muted-foreground" />
      <BaseCommand.Input
        autoFocus={autoFocus && !isFingerAtWork()}
        // The library names it after a label that is mostly empty.
        aria-label={props.placeholder}
        spellCheck={false}
        autoCapitalize="off"
        className={mergeClassNames('h-full min-w-0 grow bg-transparent outline-none disabled:opacity-50', className)}
        onKeyDown={(event) => {
          onKeyDown?.(event)
          if (isImeComposing(event)) event.stopPropagation()
          else forwardListKeys(event)
        }}
        {...props}
      />
    </div>
  )
}

type CommandListProps = ComponentProps<typeof BaseCommand.List> &
  Pick<ScrollableOverlayOptions, 'scrollbarClassName' | 'disableHorizontal'> & {
    /** Without one the library calls it by an English word. */
    label: string
  }

export function CommandList({ className, scrollbarClassName, disableHorizontal = true, ...props }: CommandListProps) {
  return (
    <ScrollableOverlay
      as={BaseCommand.List}
      data-slot="command-list"
      disableHorizontal={disableHorizontal}
      fillContainer={false}
      outerClassName="max-h-[min(600px,100dvh-10rem)]"
      scrollbarClassName={scrollbarClassName ?? 'overlay-scrollbar--flush overlay-scrollbar--dense overlay-scrollbar--zero'}
      className={mergeClassNames('scroll-py-1 overscroll-contain outline-none', className)}
      {...props}
    />
  )
}

export function CommandEmpty({ className, ...props }: ComponentProps<typeof BaseCommand.Empty>) {
  return <BaseCommand.Empty className={mergeClassNames('px-3 py-6 text-center text-muted-foreground', className)} {...props} />
}

export function CommandGroup({ className, children, ...props }: ComponentProps<typeof BaseCommand.Group>) {
  return (
    <BaseCommand.Group
      data-slot="command-group"
      className={mergeClassNames(
        'p-1 **:[[cmdk-group-heading]]:px-2 **:[[cmdk-group-heading]]:pt-1.5',
        '**:[[cmdk-group-heading]]:pb-1 **:[[cmdk-group-heading]]:text-meta',
        '**:[[cmdk-group-heading]]:font-medium **:[[cmdk-group-heading]]:text-muted-foreground',
        className,
      )}
      {...props}
    >
      <GradualChildren startValue={useContext(StartValueContext)}>{children}</GradualChildren>
    </BaseCommand.Group>
  )
}

const itemClasses =
  'flex min-h-7 cursor-default items-center gap-2 rounded-sm px-2 py-1 outline-none select-none first:scroll-mt-8 pointer-coarse:min-h-touch ' +
  'data-[selected=true]:bg-selection data-[selected=true]:text-selection-foreground data-[disabled=true]:pointer-events-none data-[disabled=true]:opacity-50 active:bg-active'

export function CommandItem({ className, ...props }: ComponentProps<typeof BaseCommand.Item>) {
  return (
    <BaseCommand.Item
      // Where the list stays, one types on.
      onMouseDown={keepFocus}
      className={className ? mergeClassNames(itemClasses, className) : itemClasses}
      {...props}
    />
  )
}

export function CommandSeparator({ className, ...props }: ComponentProps<typeof BaseCommand.Separator>) {
  return (
    <BaseCommand.Separator {...props} asChild>
      {/* A line for the eye only: lists of options hold nothing but options for assistive technology. */}
      <div role="presentation" className={mergeClassNames('h-px bg-border', className)} />
    </BaseCommand.Separator>
  )
}

/** The keys that do the same as the item they stand in. */
export function CommandShortcut({ className, ...props }: ComponentProps<'span'>) {
  return (
    <span
      data-slot="command-shortcut"
      className={mergeClassNames(
        'ms-auto shrink-0 ps-4 text-meta whitespace-nowrap text-muted-foreground pointer-coarse:hidden',
        className,
      )}
      {...props}
    />
  )
}
