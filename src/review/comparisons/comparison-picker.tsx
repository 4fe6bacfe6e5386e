import { useState, type ReactNode } from 'react'
import { Button } from '../../ui/button'
import type { IconName } from '../../ui/icons/icon-sprite'
import { Icon } from '../../ui/icons/icon'
import { Command, CommandInput, CommandList } from '../../ui/popups/command'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'

type ComparisonPickerProps = {
  icon: IconName
  label: string
  /** With what it is for. */
  description: string
  searchLabel: string
  query: string
  setQuery: (query: string) => void
  onOpen?: () => void
  /** Its entries are only made while it is open. */
  children: (close: () => void) => ReactNode
}

/** A button that says what is compared with, above a list to search in. */
export function ComparisonPicker({ icon, label, description, searchLabel, query, setQuery, onOpen, children }: ComparisonPickerProps) {
  const [isOpen, setOpen] = useState(false)
  const open = (next: boolean) => {
    if (next) onOpen?.()
    else setQuery('')
    setOpen(next)
  }
  return (
    <Popover open={isOpen} onOpenChange={open}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm" aria-label={description} title={description} className="min-w-0 shrink gap-1 px-2 text-foreground">
          <Icon name={icon} className="text-muted-foreground" />
          <bdi className="truncate">{label}</bdi>
          <Icon name="arrow-down-s" className="text-muted-foreground" />
        </Button>
      </PopoverTrigger>
      <PopoverContent align="start" className="w-96 max-w-[calc(100vw-2rem)] overflow-hidden p-0" aria-label={description}>
        <Command shouldFilter={false} className="max-h-[min(28rem,var(--available-height))] rounded-none bg-transparent">
          <CommandInput value={query} onValueChange={setQuery} placeholder={searchLabel} autoFocus />
          <CommandList>{isOpen && children(() => open(false))}</CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  )
}
