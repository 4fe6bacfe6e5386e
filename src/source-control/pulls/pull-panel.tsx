/*
 * Chooses what the pull request surface shows for a folder: the issue or host item its tab links
 * to, or else the pull request of the current branch, or the form for a new one. The branch view
 * takes the live git status, holds on to it while someone writes, and looks up the pull request
 * for the branch in the held status. The state of that lookup then decides between an error, an
 * obstacle, a placeholder, the form and the item. Creating a request sets a flag that a later
 * change of the pull's address uses up, which closes the form and moves the focus.
 */
import { useEffect, useLayoutEffect, useRef, useState, type FocusEvent, type ReactNode } from 'react'
import { useFolderWith } from '../../accounts/repository-bindings'
import type { GitStatus } from '../../contract/git'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { switchBranch } from '../../git/branches/switch-branch'
import { RepositorySelect } from '../../git/view/repository-discovery'
import { useRepository } from '../../git/view/use-repository'
import { fetchBranches } from '../../git/state/git-state'
import { useProjectRepository } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { originalOfFolder } from '../../sessions/spaces/session-spaces'
import { askForFocus } from '../../shell/awaited-focus'
import type { SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { usePaletteCommands } from '../../shell/palette-commands'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { Placeholder } from '../../ui/placeholder'
import { recoverFocus } from '../../ui/row-focus'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { isTextEntryTarget } from '../../ui/text-entry'
import { HostObstacle } from '../data/host-obstacle'
import { placeOfItem, useHostPlace } from '../data/host-place'
import { holdsItem, type ItemLink, readItemLink, readLinearLink } from '../items/item-links'
import { ItemView } from '../items/item-view'
import { LinkedLinearIssue } from '../linear/linked-linear-issue'
import { NewPullForm } from './new-pull-form'
import { useBranchPlace } from './use-branch-place'

/** The pull request of the branch that the chat works on, or the way to one. In a tab of its own: what a link led to. */
export function PullPanel({ directory, tab, visible }: SurfacePlace) {
  const { repository, hasNone } = useProjectRepository(directory, visible)
  const address = tab.targetPath ?? ''
  // Comes before the test for a repository, so a Linear issue shows in a folder that has none,
  // while a host item does not.
  const issue = readLinearLink(address)
  if (issue) return <LinkedLinearIssue {...issue} url={address} directory={directory} isVisible={visible} />
  if (hasNone) return <HostObstacle place={{ state: 'no-repository' }} />
  const link = readItemLink(address)
  if (link) return <LinkedItem around={directory} usual={repository} url={address} link={link} visible={visible} />
  // What is committed there has no way to a host but through the project.
  if (spaceIdOfDirectory(directory) !== null) return <NoPullsInSpace directory={directory} />
  // Handed down to the form: it first brings up the git surface of this folder, and then asks for
  // the focus on its commit message.
  const commit = () => {
    useUIStore.getState().showContextSurface(directory, 'git')
    askForFocus('commit-message')
  }
  // The key makes another chosen repository start with fresh state, so neither an opened form nor
  // a held status carries over from the one before.
  return (
    <div className="flex h-full min-h-0 flex-col">
      <RepositorySelect directory={directory} />
      <div className="min-h-0 flex-1">
        <BranchPanel key={repository} directory={repository} visible={visible} onCommit={commit} />
      </div>
    </div>
  )
}

function NoPullsInSpace({ directory }: { directory: string }) {
  const { t } = useI18n()
  const place = useHostPlace(originalOfFolder(directory))
  // Known from the context when signed in and from the host when signed out. Any other state falls
  // back to 'github', so that the title has a name to fill in.
  const provider = place.state === 'ready' ? place.context.provider : place.state === 'signed-out' ? place.host.provider : 'github'
  return (
    <Placeholder icon="git-pull-request" title={t('gitView.pr.inSpace', { provider })}>
      {t('gitView.pr.inSpaceHint')}
    </Placeholder>
  )
}

type LinkedItemProps = { around: string; usual: string; url: string; link: ItemLink; visible: boolean }

/** Of several repositories in a folder that one counts in which the item lies: it may have another host, and another account. */
function LinkedItem({ around, usual, url, link, visible }: LinkedItemProps) {
  const directory = useFolderWith(usual, around, (hosted) => holdsItem(hosted, link))
  const place = useHostPlace(directory, true, link)
  if (place.state !== 'ready') return <HostObstacle place={place} />
  const { kind, number } = link
  return (
    <ScrollableOverlay outerClassName="h-full min-h-0" preventOverscroll disableHorizontal>
      <ItemView item={{ kind, number, url }} context={placeOfItem(place.context, link)} directory={directory} isVisible={visible} />
    </ScrollableOverlay>
  )
}

function BranchPanel({ directory, visible, onCommit }: { directory: string; visible: boolean; onCommit(): void }) {
  const { t } = useI18n()
  const { status: current, statusError, branches } = useRepository(directory, visible)
  // From here on `status` may lag behind `current` on purpose, while `branches` and `statusError`
  // stay live.
  const { status, noteFocus } = useStatusOfWriting(current)
  // Null both before a status is there and when it names no branch but 'HEAD'. The checks below
  // tell the two apart by looking at `status` as well.
  const branch = status && status.current !== 'HEAD' ? status.current : null
  // Follows the held branch, so the pull request on show belongs to what is being written and not
  // to what was just checked out.
  const place = useBranchPlace(directory, branch)
  const [isNewWanted, setNewWanted] = useState(false)
  const pull = place.state === 'ready' ? place.pull : null
  // What is left to do once all of it is merged.
  const removal = usePaletteCommands(({ commands }) =>
    Object.values(commands)
      .flat()
      .find(({ id }) => id === 'remove-worktree'),
  )
  const isMerged = pull?.state === 'merged'
  // Also runs when the panel opens on a request merged earlier. Whether the base can be switched
  // to is read from the list of branches.
  useEffect(() => void (isMerged && fetchBranches(directory)), [isMerged, directory])
  // What was just created takes the place of its form, and the focus with it.
  const box = useRef<HTMLDivElement>(null)
  // A ref, since setting it needs no new render. It keeps a request that turns up by other means
  // from closing the form or taking the focus.
  const isAwaited = useRef(false)
  const url = pull?.url
  // Depends on the address alone: it changes from nothing, or from that of a merged request, to
  // that of the new one. Without the flag such a change does nothing here.
  useEffect(() => {
    if (!url || !isAwaited.current) return
    isAwaited.current = false
    setNewWanted(false)
    recoverFocus(() => box.current?.querySelector('article') ?? null)
  }, [url])
  // The button for it lies further down.
  useEffect(() => void (isNewWanted && box.current?.querySelector('input')?.focus()), [isNewWanted])

  // A worktree that is gone has no remotes either.
  if (statusError && (!status || place.state === 'none'))
    return (
      <Placeholder isFailure title={t('gitView.pr.statusUnavailable')}>
        {statusError}
      </Placeholder>
    )
  if (place.state !== 'ready' && place.state !== 'loading') return <HostObstacle place={place} />
  // Has to come before the test for loading. Without a branch and a known pull, useBranchPlace
  // answers 'loading', and a checkout with no branch would look busy instead of saying why.
  if (status && !branch)
    return (
      <Placeholder icon="git-pull-request" title={t('gitView.pr.noBranch')}>
        {t('gitView.pr.noBranchHint')}
      </Placeholder>
    )
  if (!status || place.state === 'loading') return <Placeholder isBusy title={t('references.picker.loading')} />
  // One form per branch, through its key. It is used alone when there is no pull request, and
  // above the item when another one is wanted.
  const form = (
    <NewPullForm key={branch} {...{ directory, status, place, onCommit }} onCreating={(isOn) => void (isAwaited.current = isOn)} />
  )
  let content: ReactNode = form
  if (pull) {
    const { base } = pull
    // Switching to the base needs a clean working tree, another branch than this one, a listed
    // branch of exactly that name, and no worktree that has it checked out, as git refuses a
    // second checkout. On 'lamp' with base 'main', one changed file is enough to withhold the
    // button.
    const canLeave = status.files.length === 0 && base !== branch && branches?.all.includes(base) && !branches.branches[base]?.worktree
    // A merged request offers to remove the worktree, or, where that isn't offered, to switch to
    // the base. A closed one offers only a new request, and that only if the branch isn't someone
    // else's.
    const listNextSteps = (state: 'merged' | 'closed') => (
      <>
        {state === 'merged' &&
          (removal?.isOffered?.() ? (
            <Button size="sm" onClick={() => void removal.run()}>
              {removal.title(t)}
            </Button>
          ) : (
            canLeave && (
              <Button size="sm" onClick={() => void switchBranch(normalizePath(directory), base)}>
                {t('gitView.pr.leaveMerged', { branch: base })}
              </Button>
            )
          ))}
        {!place.isOfOthers && (
          <Button variant="outline" size="sm" onClick={() => setNewWanted(true)}>
            <Icon name="add" />
            {t('gitView.pr.new', { provider: place.context.provider })}
          </Button>
        )}
      </>
    )
    // The next steps go while the form is open, as their button would only open it again. The key
    // starts the view anew for another request.
    content = (
      <>
        {isNewWanted && <div className="border-b">{form}</div>}
        <ItemView
          key={`${pull.owner}/${pull.repo}#${pull.number}`}
          item={{ kind: 'pull', number: pull.number }}
          context={placeOfItem(place.context, pull)}
          directory={directory}
          isVisible={visible}
          nextSteps={isNewWanted ? undefined : listNextSteps}
        />
      </>
    )
  }
  return (
    <ScrollableOverlay outerClassName="h-full min-h-0" preventOverscroll disableHorizontal>
      <div ref={box} onFocus={noteFocus}>
        {content}
      </div>
    </ScrollableOverlay>
  )
}

/** In milliseconds. */
const lookingAgain = 500

/** Whoever writes about a branch goes on there, though the agent switches to another one, until the focus has left the panel. */
function useStatusOfWriting(current: GitStatus | undefined) {
  // The status as of the last focus on a text field here, kept up to date as long as the branch
  // stays the same. It is not cleared when the focus leaves, only once a hold is given up.
  const [written, setWritten] = useState<GitStatus>()
  /** React also tells of lists that the panel has opened over the page. */
  const focused = useRef<EventTarget>(null)
  const isHeld = written !== undefined && current !== undefined && written.current !== current.current
  // Set while rendering, so that React renders again at once; the comparison of the two objects
  // ends it after one round. If files change on 'lamp', the new status is taken over. If the
  // checkout moves to 'main', the one of 'lamp' stays.
  if (written && current && !isHeld && written !== current) setWritten(current)
  // Runs before the browser paints, so a hold that nobody needs, because the focus left earlier,
  // is dropped without the old branch being seen.
  useLayoutEffect(() => {
    if (!isHeld) return undefined
    const hasFocus = () => focused.current === document.activeElement
    const follow = (isWriting: boolean) => void (isWriting || setWritten(undefined))
    // A hold begins only with the focus in a text field. After that any focused element of the
    // panel keeps it, so going from the text to a button doesn't swap the branch.
    follow(hasFocus() && isTextEntryTarget(document.activeElement))
    // A field that goes with the focus in it tells nobody.
    const timer = setInterval(() => follow(hasFocus()), lookingAgain)
    return () => clearInterval(timer)
  }, [isHeld])
  const noteFocus = ({ target }: FocusEvent) => {
    focused.current = target
    // During a hold the next field must not store the live status, which would already be that of
    // the other branch.
    if (isTextEntryTarget(target) && !isHeld) setWritten(current)
  }
  return { status: isHeld ? written : current, noteFocus }
}
