/*
 * Lets a form choose one branch from a searchable popover. The query narrows the names first, then
 * they are split into local and remote ones, and a pick hands the full name to the parent and
 * closes the popover. The chosen value stays with the parent; only the query and whether the list
 * is open are kept here.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { fuzzyFilter } from '../../ui/fuzzy'
import { Icon } from '../../ui/icons/icon'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'

type BranchSelectProps = {
  /** Those of remotes as "remotes/<remote>/<branch>". */
  branches: readonly string[]
  /**
   * An empty string means that nothing is chosen yet: the button then shows the placeholder.
   */
  value: string
  onChange: (branch: string) => void
  label: string
  disabled?: boolean
}

/** A branch, for a form. */
export function BranchSelect({ branches, value, onChange, label, disabled }: BranchSelectProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const [query, setQuery] = useState('')
  // Matches what the user sees, so the letters of "remotes/" count for no hit. Command's own
  // filter is switched off below, or it would filter a second time by the full name.
  const found = fuzzyFilter(branches, query, (name) => [branchLabel(name)])
  const groups = [
    { id: 'localBranches', names: found.filter((name) => !name.startsWith('remotes/')) },
    { id: 'remoteBranches', names: found.filter((name) => name.startsWith('remotes/')) },
  ] as const
  // Also called by a pick, because setting the state alone doesn't trigger onOpenChange. The query
  // is cleared both ways, so the next opening starts with the whole list.
  const open = (next: boolean) => {
    setOpen(next)
    setQuery('')
  }
  return (
    <Popover open={isOpen} onOpenChange={open}>
      <PopoverTrigger asChild>
        <Button
          variant="outline"
          disabled={disabled}
          aria-label={`${label}: ${branchLabel(value)}`}
          className="w-full min-w-0 justify-start px-2.5 font-normal"
        >
          <Icon name="git-branch" className="text-muted-foreground" />
          <bdi className="min-w-0 flex-1 truncate text-start">{value ? branchLabel(value) : t('gitView.branch.selectBranch')}</bdi>
          <Icon name="arrow-down-s" className="text-muted-foreground" />
        </Button>
      </PopoverTrigger>
      <PopoverContent className="w-(--anchor-width) min-w-60 overflow-hidden p-0" aria-label={label}>
        <Command shouldFilter={false} defaultValue={value} className="max-h-[min(24rem,var(--available-height))] rounded-none bg-transparent">
          <CommandInput value={query} onValueChange={setQuery} placeholder={t('gitView.branch.selectBranch')} autoFocus />
          <CommandList>
            <CommandEmpty>{t('gitView.branch.empty')}</CommandEmpty>
            {groups.map(({ id, names }) => names.length > 0 && (
              <CommandGroup key={id} heading={t(`gitView.branch.${id}`)}>
                {names.map((name) => (
                  <CommandItem key={name} value={name} onSelect={() => (onChange(name), open(false))}>
                    <bdi className="min-w-0 flex-1 truncate" title={name}>{branchLabel(name)}</bdi>
                    {name === value && <Icon name="check" className="shrink-0" />}
                  </CommandItem>
                ))}
              </CommandGroup>
            ))}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  )
}

/**
 * "remotes/origin/main" becomes "origin/main". Only a prefix at the very start goes: "main" and
 * "fix/remotes/x" stay as they are.
 */
export function branchLabel(name: string): string {
  return name.replace(/^remotes\//, '')
}
