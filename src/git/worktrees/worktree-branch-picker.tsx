/*
 * Lets the user pick one branch, local or remote, from a popover or, on mobile, from an overlay.
 * Both forms take their rows from matchWorktreeBranches and their text for an empty list from
 * emptyTextOf. The choice is not kept here: the owner passes it in as `value` and hears of another
 * through `onSelect`. What the picker holds itself is whether it is open, and each list holds its
 * own query.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { fuzzyFilter } from '../../ui/fuzzy'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { Command, CommandGroup, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'
import { menuLabelClasses } from '../../ui/popups/menu-classes'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'

/** `value`: as the server calls the branch. Those of remotes are called `remotes/<remote>/<branch>`. */
type BranchItem = { label: string; value: string; source: 'local' | 'remote' }

type WorktreeBranchPickerProps = {
  id?: string
  /**
   * In the form of BranchItem's `value`, so a remote branch carries its `remotes/` prefix. While
   * it is empty, the placeholder is shown.
   */
  value: string
  placeholder: string
  /** What is chosen here. */
  title: string
  localBranches: readonly string[]
  /** With the names of their remotes. */
  remoteBranches: readonly string[]
  /**
   * Changes only the text of an empty list. Branches that are already here can be picked
   * meanwhile.
   */
  isLoading: boolean
  isMobile: boolean
  disabled?: boolean
  invalid?: boolean
  describedBy?: string
  onSelect(item: BranchItem): void
}

export function WorktreeBranchPicker(props: WorktreeBranchPickerProps) {
  const { id, value, placeholder, title, isMobile, disabled = false, invalid, describedBy, onSelect } = props
  const [isOpen, setOpen] = useState(false)
  // Both lists get this as their `onSelect`. It must stand after the spread props there, or the
  // owner's callback would win and the picker would stay open after a choice.
  const choose = (item: BranchItem) => {
    onSelect(item)
    setOpen(false)
  }
  // For the eye only: `remotes/team/web/main` is shown as `team/web/main`, while comparisons use
  // the full value.
  const shown = value.replace(/^remotes\//, '')
  const trigger = (
    <Button
      id={id}
      variant="outline"
      size={isMobile ? 'touch' : undefined}
      disabled={disabled}
      aria-label={`${title}: ${shown || placeholder}`}
      aria-invalid={invalid || undefined}
      aria-describedby={describedBy}
      className="w-full justify-start px-2.5 font-normal aria-invalid:border-error"
      onClick={isMobile ? () => setOpen(true) : undefined}
    >
      <Icon name="git-branch" className="size-3.5 text-muted-foreground" />
      <bdi className={`min-w-0 truncate ${shown ? 'text-foreground' : 'text-muted-foreground'}`}>{shown || placeholder}</bdi>
      <Icon name="arrow-down-s" className="ms-auto size-3.5 text-muted-foreground" />
    </Button>
  )
  // Here the button opens the overlay by its own click handler; in the popover PopoverTrigger does
  // that. The sheet is mounted only while open, so each opening begins with an empty query.
  if (isMobile) {
    return (
      <>
        {trigger}
        <MobileOverlay open={isOpen} title={title} onClose={() => setOpen(false)}>
          {isOpen && <BranchSheet {...props} onSelect={choose} />}
        </MobileOverlay>
      </>
    )
  }
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>{trigger}</PopoverTrigger>
      <PopoverContent aria-label={title} sideOffset={6} className="w-(--anchor-width) max-w-none min-w-64 overflow-hidden p-0">
        <BranchCommand {...props} onSelect={choose} />
      </PopoverContent>
    </Popover>
  )
}

type Branches = Pick<WorktreeBranchPickerProps, 'localBranches' | 'remoteBranches'>

/** What matches the query, best first. Without one all, by where they are. */
function matchWorktreeBranches({ localBranches, remoteBranches }: Branches, query: string) {
  const local = localBranches.map((label): BranchItem => ({ label, value: label, source: 'local' }))
  // The prefix keeps values apart where labels are equal: a local branch `origin/main` and the
  // remote one of that label become `origin/main` and `remotes/origin/main`. Row keys and the
  // check mark rely on it.
  const remote = remoteBranches.map((label): BranchItem => ({ label, value: `remotes/${label}`, source: 'remote' }))
  // A query of mere spaces counts as none. With a real one both kinds share a single section, so
  // that a good remote match can stand above a weaker local one.
  const sections = query.trim()
    ? [{ heading: 'matchingBranches' as const, items: fuzzyFilter([...local, ...remote], query, ({ label }) => [label]) }]
    : [{ heading: 'localBranches' as const, items: local }, { heading: 'remoteBranches' as const, items: remote }]
  // Without empty sections no heading stands alone, and a length of zero tells the lists to show
  // their text instead.
  return sections.filter(({ items }) => items.length > 0)
}

type ListProps = Branches & Pick<WorktreeBranchPickerProps, 'value' | 'isLoading' | 'title' | 'onSelect'>

/**
 * Asked only when there are no rows. Loading comes first, since until then an empty list does not
 * prove that there are no branches; after that it tells a repository without branches from a query
 * without matches.
 */
function emptyTextOf({ isLoading, localBranches, remoteBranches }: ListProps) {
  if (isLoading) return 'session.newWorktree.loadingBranches'
  return localBranches.length + remoteBranches.length === 0 ? 'session.newWorktree.noBranchesFound' : 'session.newWorktree.noMatchingBranches'
}

/**
 * The query is matched here, so the filter of Command itself is off; otherwise it would sift and
 * order the rows a second time.
 */
function BranchCommand(props: ListProps) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  const sections = matchWorktreeBranches(props, query)
  return (
    <Command shouldFilter={false} defaultValue={props.value} label={props.title} className="max-h-[min(24rem,var(--available-height))] bg-transparent">
      <CommandInput autoFocus placeholder={t('session.newWorktree.searchBranches')} value={query} onValueChange={setQuery} />
      {/* Another list for another query: it begins at its top. */}
      <CommandList key={query} label={props.title}>
        {sections.map(({ heading, items }) => (
          <CommandGroup key={heading} heading={t(`session.newWorktree.${heading}`)}>
            {items.map((item) => (
              <CommandItem key={item.value} value={item.value} onSelect={() => props.onSelect(item)}>
                <bdi className="min-w-0 truncate" title={item.label}>{item.label}</bdi>
                {item.value === props.value && <Icon name="check" className="ms-auto" />}
              </CommandItem>
            ))}
          </CommandGroup>
        ))}
      </CommandList>
      {sections.length === 0 && <p role="status" className="px-3 py-6 text-center text-muted-foreground">{t(emptyTextOf(props))}</p>}
    </Command>
  )
}

/** More than anybody scrolls through with a finger. */
const longestSheet = 100

/**
 * The limit holds for each section, not for the whole sheet: of 250 local and 30 remote branches
 * it shows 100 and 30. The others are reached by typing, as the query searches all branches before
 * the rows are cut.
 */
function BranchSheet(props: ListProps) {
  const { t } = useI18n()
  const [query, setQuery] = useState('')
  const sections = matchWorktreeBranches(props, query)
  const search = t('session.newWorktree.searchBranches')
  return (
    <>
      <Input aria-label={search} placeholder={search} value={query} className="mb-2" onChange={(event) => setQuery(event.target.value)} />
      {sections.map(({ heading, items }) => (
        <section key={heading}>
          <h3 className={menuLabelClasses}>{t(`session.newWorktree.${heading}`)}</h3>
          {items.slice(0, longestSheet).map((item) => {
            const isChosen = item.value === props.value
            return (
              <Button
                key={item.value}
                variant="ghost"
                size="touch"
                aria-current={isChosen || undefined}
                className="w-full justify-start px-2 font-normal text-foreground"
                onClick={() => props.onSelect(item)}
              >
                <bdi className="min-w-0 truncate">{item.label}</bdi>
                {isChosen && <Icon name="check" className="ms-auto" />}
              </Button>
            )
          })}
        </section>
      ))}
      {sections.length === 0 && <p role="status" className="py-6 text-center text-muted-foreground">{t(emptyTextOf(props))}</p>}
    </>
  )
}
