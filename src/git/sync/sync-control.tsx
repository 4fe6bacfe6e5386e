/*
 * Renders the button that publishes or syncs the branch that is checked out, and beside it a menu
 * with the single steps. The status comes from the store and passes a memoized layer that ignores
 * changes outside the index. Below that, the remotes, the plan and a corrected count of commits to
 * push are added before the buttons are drawn. The plan decides on action, targets and problem.
 * Clicks start transfers, and their progress returns through the transfers store as a spinner or a
 * check mark.
 */
import { memo, useState } from 'react'
import { hasUncommittedChanges, type GitStatus } from '../../contract/git'
import type { GitRemote } from '../../contract/git-network'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { joinSentences } from '../../i18n/join-sentences'
import { byCount } from '../../i18n/plural-forms'
import { normalizePath } from '../../lib/paths'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { Spinner } from '../../ui/spinner'
import { findWorkingSession } from '../ask-beside-sessions'
import { mergeBesideChanges } from '../merging/merge-beside-changes'
import { placeOf } from '../network/transfer-texts'
import { isUnderWay, useTransfersStore } from '../network/transfers-store'
import { useGitStore } from '../state/git-store'
import { hasSameIndex } from '../state/same-index'
import { askForTargets } from './ask-for-targets'
import { fetchRemote, publishElsewhere, pullBranch, pushBranch, removeRemote, syncBranch } from './run-sync'
import { findTracked, writableOf, type SyncPlan, type SyncTargets } from './sync-plan'
import { useSyncPlan } from './use-sync-plan'

/** Brings the branch up and down. The button names what it will do. */
export function SyncControl({ directory: path }: { directory: string }) {
  const directory = normalizePath(path)
  const status = useGitStore((state) => state.directories.get(directory)?.status)
  return status ? <KnownBranch directory={directory} status={status} /> : null
}

/**
 * An edit to an unstaged file gives a new status but no new render here. The `status` below can
 * therefore hold an outdated list of such files, so only what `hasSameIndex` compares can be
 * relied on. Changes that the hooks inside subscribe to still render.
 */
const KnownBranch = memo(Branch, (one, other) => one.directory === other.directory && hasSameIndex(one.status, other.status))

function Branch({ directory, status }: { directory: string; status: GitStatus }) {
  const remotes = useTransfersStore((state) => state.remotes.get(directory))
  const plan = useSyncPlan(directory, status)
  const to = plan?.targets?.to
  // Selects a single commit, so a change elsewhere in the store doesn't render this again. It
  // stays undefined while the target or its branch on the remote is unknown.
  const sent = useGitStore((state) => to && state.directories.get(directory)?.branches?.branches[`remotes/${placeOf(to)}`]?.commit)
  // The early returns have to stay below the hooks, which React needs in the same order on each
  // render.
  if (!remotes || !plan) return null
  // A space begins without the remotes of its project, which publishes what was brought over.
  if (remotes.length === 0 && spaceIdOfDirectory(directory) !== null) return null
  // Another place may have been chosen than the one that was counted from.
  const ahead = sent === status.commit ? 0 : plan.ahead
  return <Control {...{ directory, status, remotes }} plan={{ ...plan, ahead }} />
}

type ControlProps = { directory: string; status: GitStatus; remotes: GitRemote[]; plan: SyncPlan }

/**
 * In milliseconds: how long a tapped reason stays open.
 */
const timeToRead = 4_000

function Control({ directory, status, remotes, plan }: ControlProps) {
  const { t } = useI18n()
  const shown = useTransfersStore((state) => state.transfers.get(directory))
  const isBusy = isUnderWay(shown)
  // The check mark stays for as long as the store holds the succeeded transfer.
  const isDone = shown?.transfer?.state === 'succeeded'
  const [isTold, setTold] = useState(false)
  const { current } = status
  const { action, targets, problem, ahead, behind } = plan
  const tooltip = useTooltip({ status, plan })

  // Serves both the button and the first item of the menu. Without targets the user is asked for a
  // place first.
  const push = () => void (targets ? pushBranch(directory, targets.to) : publishElsewhere(directory))
  const askAndSync = async () => {
    const chosen = await askForTargets(directory, { action: 'sync' })
    if (chosen) await syncBranch(directory, current, chosen)
  }
  // With 2 ahead and 0 behind, a session at work in the folder turns the sync into a plain push.
  // With 1 behind, the lookup is skipped and `syncBranch` asks about the sessions itself.
  const sync = async (chosen: SyncTargets) => {
    // With nothing to pull, no file has to change below an agent that works here.
    const isPush = ahead > 0 && behind === 0 && (await findWorkingSession(directory)) !== null
    // `status` goes along because looking for the session takes time. The push is then measured
    // against the branch that was shown at the click, not against one checked out meanwhile.
    await (isPush ? pushBranch(directory, chosen.to, undefined, status) : syncBranch(directory, current, chosen))
  }
  const act = () => {
    if (action === 'publish') push()
    else void (targets ? sync(targets) : askAndSync())
  }
  const tell = () => {
    // While this is true the tooltip is forced open. Afterwards `open` is undefined again, which
    // gives control back to hover and focus.
    setTold(true)
    setTimeout(() => setTold(false), timeToRead)
  }
  const icon = action === 'publish' ? 'upload-2' : 'refresh'
  const name = t(action === 'publish' ? 'gitView.publish.title' : 'gitView.sync.sync')
  // Nobody expects the commits of a branch under another name.
  const isRenamed = action === 'sync' && targets !== null && targets.to.branch !== current
  // A renamed target shows its full place, whatever the number of remotes. Otherwise only the
  // remote's name is shown, and only when publishing with several to choose from. A sync under the
  // same branch name shows no goal.
  const goal = isRenamed ? placeOf(targets.to) : action === 'publish' && remotes.length > 1 && targets?.to.remote
  // The dots promise a question. With a problem the click only explains itself, so they are left
  // out.
  const isAsking = !targets && !problem
  // 2 behind and 1 ahead give `↓2 ↑1`. A zero drops its part, and two zeros give an empty text,
  // with which a sync button falls back to the `ghost` look.
  const distance = [behind > 0 && `↓${behind}`, ahead > 0 && `↑${ahead}`].filter(Boolean).join(' ')
  // This ends up in `aria-disabled`, which doesn't stop a click as `disabled` would. The click
  // handler therefore has to check for a problem and a running transfer itself.
  const isDisabled = isBusy || problem !== undefined
  return (
    // The other name needs a row of its own where there is no room for it.
    <div
      className={mergeClassNames(
        'flex shrink-0',
        isRenamed && '@max-[30rem]:order-last @max-[30rem]:min-w-0 @max-[30rem]:basis-full @max-[30rem]:pb-1',
      )}
    >
      {/* A finger doesn't hover: there the reason shows when it is tapped. */}
      <Tooltip open={isTold || undefined}>
        <TooltipTrigger asChild>
          <Button
            data-sync
            size="sm"
            variant={distance || action === 'publish' ? 'secondary' : 'ghost'}
            // The button keeps the focus, and tells why it does nothing.
            aria-disabled={isDisabled}
            aria-description={tooltip}
            className={mergeClassNames(
              'rounded-e-none px-2 aria-disabled:pointer-events-auto',
              isRenamed && '@max-[30rem]:min-w-0 @max-[30rem]:shrink',
            )}
            onClick={() => (problem ? tell() : !isBusy && act())}
          >
            {isBusy ? <Spinner /> : isDone ? <Icon name="check" className="text-success" /> : <Icon name={icon} />}
            <span
              // Beside buttons for fingers, the branch needs the room.
              className={mergeClassNames('pointer-coarse:@max-md:sr-only', distance ? '@max-sm:sr-only' : '@max-[22rem]:sr-only')}
            >
              {name}
              {isAsking && '…'}
            </span>
            {goal && (
              <span className={mergeClassNames('max-w-32 truncate', isRenamed ? '@max-[30rem]:max-w-none' : '@max-lg:hidden')}>
                <span className="inline-block rtl:-scale-x-100">→</span> <bdi>{goal}</bdi>
              </span>
            )}
            {distance && <span className="tabular-nums">{distance}</span>}
          </Button>
        </TooltipTrigger>
        <TooltipContent side="bottom" className="max-w-72">
          {tooltip}
        </TooltipContent>
      </Tooltip>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button
            size="sm"
            variant={distance || action === 'publish' ? 'secondary' : 'ghost'}
            disabled={isBusy || remotes.length === 0}
            aria-label={t('gitView.sync.moreActionsAria')}
            className="rounded-s-none px-1"
          >
            <Icon name="arrow-down-s" />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end" className="max-h-80 w-[min(22.5rem,calc(100vw-2rem))]">
          <SyncMenu {...{ directory, status, remotes, plan }} onPush={push} onAsk={() => void askAndSync()} />
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}

/**
 * The order of the cases matters: a problem goes before the action, and the last lines rely on
 * `targets` being there. The text is also the button's description for screen readers.
 */
function useTooltip({ status, plan }: Pick<ControlProps, 'status' | 'plan'>): string {
  const { t } = useI18n()
  const { current, tracking } = status
  const { action, targets, problem, ahead, behind } = plan
  // The hint at the menu is added only with targets, since the merge offered there needs a place
  // to merge from.
  if (problem === 'uncommitted') return joinSentences([t('gitView.sync.commitOrStashTooltip'), targets && t('gitView.sync.mergeInMenu')])
  // The problem is part of the key, so a new kind of problem also needs a text under
  // `gitView.publish`.
  if (problem) return t(`gitView.publish.${problem}`)
  if (action === 'publish') {
    return targets
      ? t('gitView.publish.tooltip', { branch: current, to: placeOf(targets.to) })
      : t('gitView.publish.asks', { branch: current })
  }
  if (!targets) return t('gitView.sync.asks', { branch: current, tracking: tracking ?? '' })
  // The same fallback as in `syncBranch`, so the text names the place that is really pulled from.
  const places = { from: placeOf(targets.from ?? targets.to), to: placeOf(targets.to) }
  // A sync pulls even when nothing is known to be behind, so 0 has a text of its own instead of a
  // count. With 0 behind and 1 ahead, that text is joined with the singular one for pushing.
  const pulls = behind === 0 ? 'gitView.sync.pullsNews' : byCount(behind, 'gitView.sync.pullsSingle', 'gitView.sync.pulls')
  const pushes = ahead > 0 && t(byCount(ahead, 'gitView.sync.pushesSingle', 'gitView.sync.pushes'), { count: ahead, ...places })
  return joinSentences([t(pulls, { count: behind, ...places }), pushes])
}

type SyncMenuProps = ControlProps & { onPush: () => void; onAsk: () => void }

function SyncMenu({ directory, status, remotes, plan, onPush, onAsk }: SyncMenuProps) {
  const { t } = useI18n()
  const { current, tracking, pushPlace } = status
  const { action, targets, problem, ahead, behind } = plan
  const isNew = action === 'publish'
  // What the branch follows, which need not be the target of the plan. The pull item takes this
  // place, not the targets.
  const tracked = findTracked(tracking, remotes)
  // Without a branch there is nothing to push or pull, so both items are disabled and the choice
  // of targets is hidden. Fetching and removing remotes stay possible.
  const isDetached = problem === 'detached'
  // Blocks pushing and choosing targets, but not pulling.
  const isReadOnly = problem === 'readOnly'
  const to = targets ? placeOf(targets.to) : ''
  // Keeps the push item enabled at 0 ahead when the status names another push place than the
  // target. That 0 alone would disable it.
  const isElsewhere = pushPlace && placeOf(pushPlace) !== to
  // Counts only remotes that can be written to: with a single one there is no elsewhere to offer.
  const hasOthers = writableOf(remotes).length > 1
  // The cases go from the least known to the most: a new branch has no count yet, and without
  // targets there is no place to name. Only the last two texts can use `to`.
  const pushText = () => {
    if (isNew) return `${t('gitView.publish.title')}${targets ? '' : '…'}`
    if (!targets) return t('gitView.sync.pushAsks')
    if (ahead === 0) return t('gitView.sync.nothingToPush', { to })
    return t(byCount(ahead, 'gitView.sync.pushSingle', 'gitView.sync.push'), { count: ahead, to })
  }
  // The remote that the branch follows can't be removed from here. If it follows none of the known
  // ones, `tracked?.remote` is undefined and all remotes are offered.
  const removable = remotes.filter(({ name }) => name !== tracked?.remote)
  return (
    <>
      <DropdownMenuItem
        disabled={isDetached || isReadOnly || problem === 'noCommits' || Boolean(!isNew && targets && ahead === 0 && !isElsewhere)}
        onClick={onPush}
      >
        <Icon name="arrow-up" />
        <span className="min-w-0 truncate">{pushText()}</span>
      </DropdownMenuItem>
      {targets && hasOthers && problem !== 'noCommits' && (
        <DropdownMenuItem onClick={() => void publishElsewhere(directory)}>
          <Icon name="upload-2" />
          {t(isNew ? 'gitView.publish.elsewhere' : 'gitView.sync.pushElsewhere')}
        </DropdownMenuItem>
      )}
      {tracked && (
        <DropdownMenuItem
          disabled={isDetached || hasUncommittedChanges(status)}
          onClick={() => void pullBranch(directory, current, tracked)}
        >
          <Icon name="arrow-down" />
          <span className="min-w-0">
            <span className="block truncate">{t('gitView.sync.pull', { from: placeOf(tracked) })}</span>
            <span className="block truncate text-meta text-muted-foreground">
              {t(hasUncommittedChanges(status) ? 'gitView.sync.pullBlocked' : 'gitView.sync.pullRebase')}
            </span>
          </span>
        </DropdownMenuItem>
      )}
      {behind > 0 && hasUncommittedChanges(status) && targets && (
        <DropdownMenuItem onClick={() => void mergeBesideChanges(directory, current, targets.from ?? targets.to)}>
          <Icon name="git-merge" />
          <span className="min-w-0">
            <span className="block truncate">{t('gitView.sync.mergeBeside', { from: placeOf(targets.from ?? targets.to) })}</span>
            <span className="block text-meta text-muted-foreground">{t('gitView.sync.mergeBesideHint')}</span>
          </span>
        </DropdownMenuItem>
      )}
      {!isNew && !isDetached && (
        <DropdownMenuItem disabled={isReadOnly || problem === 'uncommitted'} onClick={onAsk}>
          <Icon name="refresh" />
          {t('gitView.sync.chooseTargets')}
        </DropdownMenuItem>
      )}
      <DropdownMenuSeparator />
      {remotes.map((remote) => (
        <DropdownMenuItem key={remote.name} onClick={() => void fetchRemote(directory, remote)}>
          <Icon name="download" />
          <span className="min-w-0">
            <span className="block truncate">{t('gitView.sync.fetchFromRemote', { name: remote.name })}</span>
            <bdi className="block truncate text-meta text-muted-foreground" title={remote.fetch.displayUrl}>
              {remote.fetch.displayUrl}
            </bdi>
          </span>
        </DropdownMenuItem>
      ))}
      {removable.length > 0 && <DropdownMenuSeparator />}
      {removable.map((remote) => (
        <DropdownMenuItem key={remote.name} variant="destructive" onClick={() => void removeRemote(directory, remote)}>
          <Icon name="delete-bin" />
          {t('gitView.header.removeRemote', { name: remote.name })}
        </DropdownMenuItem>
      ))}
    </>
  )
}
