import { useState, type ReactNode } from 'react'
import { useDeviceInfo } from '../../runtime/platform'
import { useSurfaceFrame } from '../../shell/context-panel/context-surface-views'
import { Button } from '../../ui/button'
import type { IconName } from '../../ui/icons/icon-sprite'
import { Icon } from '../../ui/icons/icon'
import { Command, CommandInput, CommandList } from '../../ui/popups/command'
import { PopoverOrSheet } from '../../ui/popups/popover-or-sheet'

type ComparisonPickerProps = {
  icon: IconName
  label: string
  /** With what it is for. */
  description: string
  searchLabel: string
  query: string
  setQuery: (query: string) => void
  onOpen?: () => void
  /** The entries of the picker are only made while it is open. */
  children: (close: () => void) => ReactNode
}

/** A button that says what is compared with, above a list to search in. */
export function ComparisonPicker({ icon, label, description, searchLabel, query, setQuery, onOpen, children }: ComparisonPickerProps) {
  const [isOpen, setOpen] = useState(false)
  const open = (next: boolean) => {
    if (next) onOpen?.()
    setQuery('')
    setOpen(next)
  }
  // Another panel may come to the front by itself, or by a notice.
  const { isInteractive } = useSurfaceFrame()
  if (isOpen && !isInteractive) setOpen(false)
  const { isMobile } = useDeviceInfo()
  const trigger = (
    <Button variant="ghost" size="sm" aria-label={description} title={description} className="min-w-0 shrink gap-1 px-2 text-foreground">
      <Icon name={icon} className="text-muted-foreground" />
      <bdi className="truncate">{label}</bdi>
      <Icon name="arrow-down-s" className="text-muted-foreground" />
    </Button>
  )
  const list = (
    <Command
      // A sheet takes a press with the mouse for the start of a swipe, and the item would never hear of the click.
      data-base-ui-swipe-ignore
      shouldFilter={false}
      className={
        isMobile ? 'h-auto max-h-[60dvh] bg-transparent' : 'max-h-[min(28rem,var(--available-height))] rounded-none bg-transparent'
      }
    >
      {/* On a phone the keys would cover the list. */}
      <CommandInput value={query} onValueChange={setQuery} placeholder={searchLabel} autoFocus={!isMobile} />
      <CommandList label={description}>{isOpen && children(() => open(false))}</CommandList>
    </Command>
  )
  return (
    <PopoverOrSheet trigger={trigger} open={isOpen} onOpenChange={open} title={description} className="w-96 max-w-[calc(100vw-2rem)]">
      {list}
    </PopoverOrSheet>
  )
}
