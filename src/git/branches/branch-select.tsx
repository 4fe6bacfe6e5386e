/*
 * A form control that shows the chosen branch on a button and opens a searchable list in a popover
 * or sheet. The form owns the value; only the open state and the words of the search are kept
 * here. Typed words filter the given branches and also go to the form's own search, which may
 * answer with a longer list through the props. A choice goes up through the callback and closes
 * the list.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { Button } from '../../ui/button'
import { fuzzyFilter } from '../../ui/fuzzy'
import { Icon } from '../../ui/icons/icon'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'
import { PopoverOrSheet } from '../../ui/popups/popover-or-sheet'
import { useGitStore } from '../state/git-store'
import { branchLabel } from './branch-name'
import { UnknownBranches } from './unknown-branches'

type BranchSelectProps = {
  id?: string
  /** A normalised path. */
  directory: string
  /** Branches of remotes as "remotes/<remote>/<branch>". */
  branches: readonly string[]
  /**
   * Empty when nothing is chosen; the button then shows a muted prompt. Otherwise it has the same
   * form as the entries of the list, since the check mark compares the two strings directly.
   */
  value: string
  onChange: (branch: string) => void
  /** Told what is typed, where more branches can be found by it. */
  onSearch?: (words: string) => void
  label: string
  disabled?: boolean
  'aria-invalid'?: true
  'aria-describedby'?: string
}

/** A branch, for a form. */
export function BranchSelect({ id, directory, branches, value, onChange, onSearch, label, disabled, ...described }: BranchSelectProps) {
  const { t } = useI18n()
  const { isMobile } = useDeviceInfo()
  const [isOpen, setOpen] = useState(false)
  const shown = branchLabel(value) || t('gitView.branch.selectBranch')
  const trigger = (
    <Button
      {...described}
      id={id}
      variant="outline"
      size={isMobile ? 'touch' : undefined}
      disabled={disabled}
      aria-label={t('common.labelled', { label, value: shown })}
      className="w-full min-w-0 justify-start px-2.5 font-normal aria-invalid:border-error"
    >
      <Icon name="git-branch" className="text-muted-foreground" />
      <bdi className={`min-w-0 flex-1 truncate text-start ${value ? '' : 'text-muted-foreground'}`}>{shown}</bdi>
      <Icon name="arrow-down-s" className="text-muted-foreground" />
    </Button>
  )
  // Picking the branch that is already chosen calls the form too, so its handler must bear the
  // same value twice.
  const choose = (branch: string) => {
    onChange(branch)
    setOpen(false)
  }
  const list = <BranchList {...{ directory, branches, value, label, isMobile, onSearch }} onChoose={choose} />
  return (
    <PopoverOrSheet trigger={trigger} open={isOpen} onOpenChange={setOpen} title={label} className="w-(--anchor-width) min-w-60">
      {list}
    </PopoverOrSheet>
  )
}

type BranchListProps = Pick<BranchSelectProps, 'directory' | 'branches' | 'value' | 'label' | 'onSearch'> & {
  isMobile: boolean
  onChoose: (branch: string) => void
}

function BranchList({ directory, branches, value, label, isMobile, onChoose, onSearch }: BranchListProps) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  // The words filter what is here at once and are passed on as typed, with no delay and no
  // trimming.
  const search = (words: string) => {
    setQuery(words)
    onSearch?.(words)
  }
  // Undefined means that the branches haven't been read yet, which is not the same as having none.
  // Without this the list would claim to be empty while they are still on their way.
  const isKnown = useGitStore((state) => state.directories.get(directory)?.branches !== undefined)
  // Matches against the label that people see, not the full name. The command list's own filter is
  // switched off below, or it would filter these results a second time.
  const found = fuzzyFilter(branches, query, (name) => [branchLabel(name)])
  // The prefix alone decides: "remotes/origin/main" is a remote branch, "feature/login" a local
  // one in spite of its slash. The ids also end the translation keys of the headings, so they
  // can't be renamed alone.
  const groups = [
    { id: 'localBranches', names: found.filter((name) => !name.startsWith('remotes/')) },
    { id: 'remoteBranches', names: found.filter((name) => name.startsWith('remotes/')) },
  ] as const
  return (
    <Command
      // A sheet takes a press with the mouse for the start of a swipe, and the item would never hear of the click.
      data-base-ui-swipe-ignore
      shouldFilter={false}
      defaultValue={value}
      label={label}
      className={
        isMobile ? 'h-auto max-h-[60dvh] bg-transparent' : 'max-h-[min(24rem,var(--available-height))] rounded-none bg-transparent'
      }
    >
      {/* On a phone the keys would cover the list. */}
      <CommandInput value={query} onValueChange={search} placeholder={t('gitView.branch.search')} autoFocus={!isMobile} />
      <CommandList label={label}>
        <UnknownBranches directory={directory} />
        {isKnown && <CommandEmpty>{t('gitView.branch.empty')}</CommandEmpty>}
        {groups.map(
          ({ id, names }) =>
            names.length > 0 && (
              <CommandGroup key={id} heading={t(`gitView.branch.${id}`)}>
                {names.map((name) => (
                  <CommandItem key={name} value={name} onSelect={() => onChoose(name)}>
                    <BranchName name={name} />
                    {name === value && <Icon name="check" className="shrink-0" />}
                  </CommandItem>
                ))}
              </CommandGroup>
            ),
        )}
      </CommandList>
    </Command>
  )
}

/** In a list. Fingers get no tooltip, and long names often differ at their ends only. */
export function BranchName({ name }: { name: string }) {
  // The text is the short label, the title the full name, which still tells apart branches of the
  // same name on different remotes.
  return (
    <bdi className="min-w-0 flex-1 truncate pointer-coarse:wrap-anywhere pointer-coarse:whitespace-normal" title={name}>
      {branchLabel(name)}
    </bdi>
  )
}
