/*
 * Shows the current branch of a folder and lets the user switch to another, create one, or rename
 * the one that was made for a session. BranchPicker chooses between renaming and switching and
 * shows the stop button or the dialog for a blocked switch. BranchSwitcher holds the button and
 * whether the list is open; BranchList filters the names and starts the switch. They share the git
 * store, which opening the list refreshes, and the branch switch store, whose entry for the folder
 * keeps the list from opening while a switch is under way.
 */
import { useEffect, useState } from 'react'
import type { GitBranches } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { normalizePath, pathBaseName } from '../../lib/paths'
import { useDeviceInfo } from '../../runtime/platform'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { Button } from '../../ui/button'
import { fuzzyFilter, holdsWords } from '../../ui/fuzzy'
import { Icon } from '../../ui/icons/icon'
import { LateDialog } from '../../ui/late-view'
import { Command, CommandEmpty, CommandGroup, CommandInput, CommandItem, CommandList } from '../../ui/popups/command'
import { PopoverOrSheet } from '../../ui/popups/popover-or-sheet'
import { Spinner } from '../../ui/spinner'
import { getUnpushedCounts } from '../api/branches-api'
import { useCommitWork } from '../changes/commit-store'
import { StopButton } from '../changes/stop-button'
import { fetchBranches } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { branchLabel, normalizeBranchName } from './branch-name'
import { BranchRenameControl } from './branch-rename-control'
import { findWorktreeOf } from '../../sessions/worktrees/find-worktree'
import { BranchName } from './branch-select'
import { changeBranchSwitch, nameTarget, useBranchSwitchStore, type BranchSwitch } from './branch-switch-store'
import { noteRecentBranch, readRecentBranches } from './recent-branches'
import { createAndSwitch, switchBranch } from './switch-branch'
import { UnknownBranches } from './unknown-branches'

const loadDialog = () => import('./dirty-branch-switch-dialog').then((module) => module.DirtyBranchSwitchDialog)

/** The current branch, with what can be done about it, and the question that its changes raise on the way to another one. */
export function BranchPicker({ directory: path }: { directory: string }) {
  // The stores are asked with this normalized path, and the children get it too, so that all of
  // them mean the same entry.
  const directory = normalizePath(path)
  const branch = useGitStore((state) => state.directories.get(directory)?.branch)
  const isOfSession = useSessionUiStore((state) => findWorktreeOf(directory, state)?.worktreeSource === 'created-for-session')
  const { isMobile } = useDeviceInfo()
  const underWay = useBranchSwitchStore(({ switches }) => switches.get(directory))
  // The switch then waits for it, and is not what would be stopped.
  const isCommitting = useCommitWork(directory).running === 'commit'
  // For when the dialog cannot be loaded. As long as a switch is held for the folder, the list
  // refuses to open, and without its dialog the user would have no way out.
  const giveUp = () => changeBranchSwitch(directory, null)
  // For another branch there is another worktree, but on a phone people stay in the one that they see.
  const isKept = isOfSession && !isMobile && branch && branch !== 'HEAD'
  // On a detached head there is no branch to rename, so even a session's worktree gets the
  // switcher then.
  return (
    <>
      {isKept ? (
        // A name that is half typed is not for the branch that an agent takes next.
        <BranchRenameControl key={branch} directory={directory} branch={branch} />
      ) : (
        <BranchSwitcher {...{ directory, branch, underWay, isMobile }} />
      )}
      {underWay && !underWay.isBlocked && !isCommitting && <StopButton directory={directory} />}
      {underWay?.isBlocked && <LateDialog load={loadDialog} props={{ directory, blocked: underWay }} onFailure={giveUp} />}
    </>
  )
}

type BranchSwitcherProps = { directory: string; branch: string | undefined; underWay: BranchSwitch | undefined; isMobile: boolean }

function BranchSwitcher({ directory, branch, underWay, isMobile }: BranchSwitcherProps) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const open = (next: boolean) => {
    // Only opening is refused while a switch is under way; closing passes in any case.
    if (next && underWay) return
    // Each opening asks for the branches again. Nothing waits for them: until the answer comes,
    // the list shows what the store already has.
    if (next) void fetchBranches(directory)
    setOpen(next)
  }
  // Noted when the branch changes, not when it is picked, so a switch made outside this list
  // counts as recent as well. A detached head is no branch and is left out.
  useEffect(() => {
    if (branch && branch !== 'HEAD') noteRecentBranch(directory, branch)
  }, [directory, branch])
  // While a switch runs, the button already names its target without the remote:
  // "remotes/origin/feature/x" goes to nameTarget as "feature/x". While it is blocked, the current
  // branch stays on the button.
  const shown =
    underWay && !underWay.isBlocked ? nameTarget({ ...underWay, target: underWay.target.replace(/^remotes\/[^/]+\//, '') }) : branch
  const name = !shown || shown === 'HEAD' ? t('gitView.branch.detachedHead') : shown
  const title = t('gitView.branch.currentBranchTooltip')
  const trigger = (
    <Button
      variant="ghost"
      size="sm"
      // Disabled it would lose the focus that comes back to it from the list.
      aria-disabled={underWay !== undefined || undefined}
      aria-label={t('common.labelled', { label: title, value: name })}
      className="min-w-0 shrink px-2 text-foreground"
    >
      {underWay && !underWay.isBlocked ? <Spinner /> : <Icon name="git-branch" />}
      <bdi className="truncate" title={name}>
        {name}
      </bdi>
      <Icon name="arrow-down-s" className="text-muted-foreground" />
    </Button>
  )
  const list = <BranchList {...{ directory, isMobile }} current={branch} onDone={() => setOpen(false)} />
  return (
    <PopoverOrSheet trigger={trigger} open={isOpen} onOpenChange={open} title={title} className="w-80">
      {list}
    </PopoverOrSheet>
  )
}

type BranchListProps = { directory: string; current: string | undefined; isMobile: boolean; onDone: () => void }

function BranchList({ directory, current, isMobile, onDone }: BranchListProps) {
  const { t } = useI18n()
  const branches = useGitStore((state) => state.directories.get(directory)?.branches)
  const [query, setQuery] = useState('')
  // Read once when the list mounts, so that the groups do not change under the pointer if another
  // branch is noted meanwhile.
  const [recent] = useState(() => readRecentBranches(directory))
  const unpushed = useUnpushedCounts(directory, recent, branches)
  const all = branches?.all ?? []
  const similar = fuzzyFilter(all, query, (name) => [branchLabel(name)])
  // Names that hold the typed words push out those that are merely similar; the similar ones show
  // only when there are no such names. Whether `named` is empty also decides if the entry for a
  // new branch stands first or last.
  const named = similar.filter((name) => holdsWords(branchLabel(name), query))
  const found = named.length > 0 ? named : similar
  const local = found.filter((name) => !name.startsWith('remotes/'))
  // What would be created, not what was typed: "new login" becomes "new-login". Creation is not
  // offered for a name that is already listed, nor for "origin/dev" when "remotes/origin/dev" is.
  const newName = normalizeBranchName(query)
  // Git does not check out a branch that another worktree has, so its item is disabled and names
  // that folder. The current branch is exempt, since the worktree it is in is this one.
  const isElsewhere = (name: string) => name !== current && branches?.branches[name]?.worktree !== undefined
  // The list closes before the switch begins, and does not wait for how it ends. Choosing the
  // current branch merely closes it.
  const choose = (name: string) => {
    onDone()
    if (name !== current) void switchBranch(directory, name)
  }
  const isCreating = useBranchSwitchStore(({ switches }) => switches.has(directory))
  /** A name that git refuses stays there to be changed. */
  const create = async () => {
    if (await createAndSwitch(directory, newName)) onDone()
  }
  // Without a query, recent branches have their own group and are left out of the local one: with
  // "main" and "old" as recent and "main" and "dev" existing, the groups hold "main" and "dev",
  // and "old" is dropped because it is gone. With a query the recent group is empty, and the local
  // one holds all local hits.
  const groups = [
    { id: 'recentBranches', names: query ? [] : recent.filter((name) => all.includes(name)) },
    { id: 'localBranches', names: query ? local : local.filter((name) => !recent.includes(name)) },
    { id: 'remoteBranches', names: found.filter((name) => name.startsWith('remotes/')) },
  ] as const
  // Before they are known, whoever types the name of a branch would make another one.
  const creation = branches && newName && !all.includes(newName) && !all.includes(`remotes/${newName}`) && (
    <CommandGroup>
      <CommandItem value="create" disabled={isCreating} onSelect={() => void create()}>
        {isCreating ? <Spinner /> : <Icon name="add" className="shrink-0" />}
        <span className="truncate">{t('gitView.branch.createNamed', { name: newName })}</span>
      </CommandItem>
    </CommandGroup>
  )
  // The names are already narrowed by the query above, so the command's own filter is off. Item
  // values begin with the id of their group, which keeps them distinct between groups.
  return (
    <Command
      // A sheet takes a press with the mouse for the start of a swipe, and the item would never hear of the click.
      data-base-ui-swipe-ignore
      shouldFilter={false}
      className={
        isMobile ? 'h-auto max-h-[60dvh] bg-transparent' : 'max-h-[min(28rem,var(--available-height))] rounded-none bg-transparent'
      }
    >
      <CommandInput value={query} onValueChange={setQuery} placeholder={t('gitView.branch.searchPlaceholder')} autoFocus />
      <CommandList label={t('gitView.branch.search')}>
        <UnknownBranches directory={directory} />
        {branches && !newName && <CommandEmpty>{t('gitView.branch.empty')}</CommandEmpty>}
        {/* Enter takes the first one, and whoever names a new branch means none that is merely called alike. */}
        {named.length === 0 && creation}
        {groups.map(
          ({ id, names }) =>
            names.length > 0 && (
              <CommandGroup key={id} heading={t(`gitView.branch.${id}`)}>
                {names.map((name) => (
                  <CommandItem key={name} value={`${id} ${name}`} disabled={isElsewhere(name)} onSelect={() => choose(name)}>
                    <BranchName name={name} />
                    {isElsewhere(name) && (
                      <span className="max-w-1/2 shrink-0 truncate text-meta">
                        {t('gitView.branch.elsewhere', { folder: pathBaseName(branches!.branches[name]!.worktree!) })}
                      </span>
                    )}
                    <Distance {...branches!.branches[name]} unpushed={unpushed[name]} />
                    {name === current && <Icon name="check" className="shrink-0" />}
                  </CommandItem>
                ))}
              </CommandGroup>
            ),
        )}
        {named.length > 0 && creation}
      </CommandList>
    </Command>
  )
}

/**
 * At most this many branches go into one request for counts.
 */
const mostCounted = 5

/** Of the branches that were used last and follow none of a remote: nobody else tells of their commits. */
function useUnpushedCounts(directory: string, recent: readonly string[], known: GitBranches | undefined): Readonly<Record<string, number>> {
  const [counts, setCounts] = useState<Readonly<Record<string, number>>>({})
  // Joined to a string so that the effect compares by content: a new array on each render would
  // ask the server each time. Git allows no line break in a branch name, so splitting gives back
  // the same names. Until the branches are known this is empty, and nothing is asked.
  const asked = recent
    .filter((name) => known?.branches[name] && !known.branches[name].tracking)
    .slice(0, mostCounted)
    .join('\n')
  useEffect(() => {
    if (!asked) return undefined
    // An answer that arrives after the folder or the names have changed, or after the list has
    // closed, is dropped. A failed request leaves the counts as they are, and the list works
    // without them.
    let isCurrent = true
    getUnpushedCounts(directory, asked.split('\n')).then(
      (next) => isCurrent && setCounts(next),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [directory, asked])
  return counts
}

/**
 * Unpushed commits stand in only where `ahead` is undefined; an `ahead` of 0 stays 0. So an
 * unpushed count of 3 alone gives ↑3, while ahead 2 and behind 1 give ↑2 ↓1.
 */
type DistanceProps = { ahead?: number; behind?: number; unpushed?: number }

/** Against the branch that it follows, else against all that was pushed. */
function Distance({ unpushed = 0, ahead = unpushed, behind = 0 }: DistanceProps) {
  const { t } = useI18n()
  // A branch level with what it is compared with shows nothing, and neither does one without
  // counts.
  if (!ahead && !behind) return null
  const title = ahead ? t(byCount(ahead, 'gitView.branch.unpushedSingle', 'gitView.branch.unpushedPlural'), { count: ahead }) : undefined
  return (
    <span dir="ltr" title={title} className="flex shrink-0 gap-1.5 text-meta text-muted-foreground tabular-nums">
      {ahead > 0 && <span>↑{ahead}</span>}
      {behind > 0 && <span>↓{behind}</span>}
    </span>
  )
}
