/*
 * Draws the toolbar over a repository and the dialogs that can be opened from it. The toolbar
 * holds no dialog state: a button or menu item hands a GitDialogName to `onOpen`, and whoever owns
 * that name passes it on to GitDialogs, which picks the loader and draws the dialog. Closing goes
 * the other way, through `onClose`, after which the owner is expected to pass null. Menu items
 * that depend on the state of the repository read it from the stores themselves and draw nothing
 * while they have nothing to offer.
 */
import { memo, useState } from 'react'
import type { GitRemote } from '../../contract/git-network'
import { originOf } from '../../contract/source-control'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { useSessionSpace } from '../../sessions/spaces/session-spaces'
import { useUIStore } from '../../shell/ui-store'
import { useKnownHosts } from '../../accounts/accounts-store'
import { useRepositoryBinding } from '../../accounts/repository-bindings'
import { mergeClassNames } from '../../ui/class-names'
import { openExternalLink } from '../../ui/external-link'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { LateDialog, type LoadView } from '../../ui/late-view'
import { PanelToolbar } from '../../ui/panel-toolbar'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { BranchPicker } from '../branches/branch-picker'
import { beginAmending } from '../changes/amend'
import { useCommitWork } from '../changes/commit-store'
import { RepositoryIdentityMenu } from '../identities/repository-identity-menu'
import { useCanIntegrate } from '../merging/can-integrate'
import { useTransfersStore } from '../network/transfers-store'
import { useGitStore } from '../state/git-store'
import { currentBranchOf } from '../state/read-branch'
import { SyncControl } from '../sync/sync-control'
import { UpstreamChip } from '../sync/upstream-chip'
import { findRepositoryWebLink } from './repository-web-link'

/**
 * What the dialogs loaded through `dialog` in GitDialogs have in common. The history dialog also
 * needs a mode, and so gets its props separately.
 */
type DialogProps = { directory: string; open: boolean; onOpenChange: (open: boolean) => void }

/**
 * The code of a dialog is fetched by a dynamic import when its loader is called, and not along
 * with the toolbar. The loaders stand outside the components, so LateDialog gets the same function
 * on each render.
 */
const loadHistory = () => import('../history/history-dialog').then((module) => module.HistoryDialog)
const loadStashes = () => import('../stashes/stashes-dialog').then((module) => module.StashesDialog)
const loadUpdate = () => import('../merging/update-branch-dialog').then((module) => module.UpdateBranchDialog)
/**
 * Comes from the same module as the loader before it, which the browser fetches once for both.
 */
const loadUpdateFromOriginal = () => import('../merging/update-branch-dialog').then((module) => module.UpdateFromOriginalDialog)
const loadRemotes = () => import('../identities/repository-context-dialog').then((module) => module.RepositoryContextDialog)
const loadIntegrate = () => import('../merging/integrate-dialog').then((module) => module.IntegrateDialog)

/**
 * Eight places in the panel need not know the dialogs, just these names. 'history' and 'graph' are
 * two modes of one dialog; the others each have their own component.
 */
export type GitDialogName = 'history' | 'graph' | 'stashes' | 'update' | 'update-from-original' | 'integrate' | 'remotes'

/** The branch, and what can be done beside committing. */
export const GitHeader = memo(function GitHeader({ directory, onOpen }: { directory: string; onOpen: (name: GitDialogName) => void }) {
  const { t } = useI18n()
  const canIntegrate = useCanIntegrate(directory)
  // Decides where the history is reached: by a button in the toolbar or, on mobile, by an item in
  // the menu, never by both. It also sets how narrow the toolbar must be before the branch picker
  // takes a whole row.
  const isMobile = useUIStore((state) => state.isMobile)
  const space = useSessionSpace(directory)
  // Without a current branch the two merging items keep their titles and lose just the hint that
  // names it.
  const branch = useGitStore((state) => currentBranchOf(state.directories.get(normalizePath(directory))))
  return (
    <PanelToolbar canWrap className={mergeClassNames('@container', space && 'py-0.5')}>
      {/* Whoever commits here does so in the space, and not in the project. */}
      {space && (
        <span className="flex min-w-0 items-center gap-1 ps-2 text-meta text-muted-foreground @max-xl:basis-full @max-xl:pt-1 @xl:max-w-1/3">
          <Icon name="box-3" className="size-3.5" />
          <bdi className="truncate" title={space.name}>
            {space.name}
          </bdi>
        </span>
      )}
      <span
        className={mergeClassNames('flex min-w-0 flex-1', isMobile ? '@max-[20rem]:basis-full' : 'pointer-coarse:@max-[23rem]:basis-full')}
      >
        <BranchPicker directory={directory} />
      </span>
      {/* These come late, and grow: between the branch and the others they move no button. */}
      <SyncControl directory={directory} />
      <UpstreamChip directory={directory} onUpdate={() => onOpen('update-from-original')} />
      <RepositoryIdentityMenu directory={directory} onConfigure={() => onOpen('remotes')} />
      {!isMobile && <IconButton icon="history" label={t('gitView.history.title')} onClick={() => onOpen('history')} />}
      {/* The panel shows it, too. */}
      <IconButton
        icon="git-fork"
        label={t('gitView.graph.title')}
        className="@max-sm:hidden pointer-coarse:@max-lg:hidden"
        onClick={() => onOpen('graph')}
      />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton icon="more-2" label={t('gitView.header.more')} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          {/* On a phone the name of the branch needs the room. */}
          {isMobile && (
            <DropdownMenuItem onClick={() => onOpen('history')}>
              <Icon name="history" />
              {t('gitView.history.title')}…
            </DropdownMenuItem>
          )}
          <AmendItem directory={directory} />
          <DropdownMenuItem onClick={() => onOpen('update')}>
            <Icon name="git-merge" />
            <ItemText title={t('gitView.branch.updateTitle')} hint={branch && t('gitView.branch.updateHint', { branch })} />
          </DropdownMenuItem>
          <DropdownMenuItem onClick={() => onOpen('stashes')}>
            <Icon name="archive-stack" />
            {t('gitView.stashes.title')}…
          </DropdownMenuItem>
          {canIntegrate && (
            <DropdownMenuItem onClick={() => onOpen('integrate')}>
              <Icon name="git-commit" />
              <ItemText title={t('gitView.integrate.title')} hint={branch && t('gitView.integrate.hint', { branch })} />
            </DropdownMenuItem>
          )}
          <WebPageItem directory={directory} />
        </DropdownMenuContent>
      </DropdownMenu>
    </PanelToolbar>
  )
})

/** Which branch changes, and which doesn't. */
function ItemText({ title, hint }: { title: string; hint: string | null }) {
  // The hint is a block inside the text, so it takes a line of its own below the title. A null
  // hint leaves the title alone.
  return (
    <span className="max-w-72 wrap-anywhere">
      {title}…{hint && <span className="block text-meta text-muted-foreground">{hint}</span>}
    </span>
  )
}

function AmendItem({ directory }: { directory: string }) {
  const { t } = useI18n()
  const status = useGitStore((state) => state.directories.get(normalizePath(directory))?.status)
  // Amending needs a last commit and a repository in its ordinary state. While `attentionReason`
  // is set, as during a merge, the commit is dropped here on purpose, and the item disappears just
  // as it does before the first commit.
  const commit = status?.attentionReason ? undefined : status?.commit
  // Other work on a commit leaves the item enabled; only a running commit disables it, since that
  // one is about to replace the commit to be amended.
  const isCommitting = useCommitWork(directory).running === 'commit'
  if (!commit) return null
  return (
    <DropdownMenuItem disabled={isCommitting} onClick={() => void beginAmending(directory, commit)}>
      <Icon name="pencil" />
      {t('gitView.header.amend')}
    </DropdownMenuItem>
  )
}

/** The remote that the branch follows comes first, then the one that is the origin. */
function WebPageItem({ directory }: { directory: string }) {
  const { t } = useI18n()
  // The empty list is added outside the selector. Inside it, a folder without remotes would yield
  // a new array on each run, which a store compares as a change.
  const remotes = useTransfersStore((state) => state.remotes.get(normalizePath(directory))) ?? []
  const tracking = useGitStore((state) => state.directories.get(normalizePath(directory))?.status?.tracking)
  const hosts = useKnownHosts() ?? []
  const { read } = useRepositoryBinding(directory)
  // The slash keeps a remote from matching by the mere beginning of its name. With tracking
  // "upstream/main", "upstream" ranks 0, "origin" 1, and "up" 2 like the rest. Without tracking,
  // "origin" comes first.
  const rank = ({ name }: GitRemote) => (tracking?.startsWith(`${name}/`) ? 0 : name === 'origin' ? 1 : 2)
  // `toSorted` copies, so the array in the store keeps its order, and remotes of equal rank stay
  // as they were. A remote without a web link becomes an empty array and vanishes in `flatMap`, so
  // `link` belongs to the best ranked remote that has one, not simply to the first remote.
  const [link] = remotes
    .toSorted((one, other) => rank(one) - rank(other))
    .flatMap(({ name, fetch }) => {
      // Ssh may have a name of its own for the host, which only the server knows.
      const hosted = read?.hosted.find(({ remote }) => remote === name)
      // What the server resolved for this remote wins; the fetch address is used for remotes that
      // it did not list, or while nothing has been read yet.
      const address = hosted ? `${originOf(hosted)}/${hosted.owner}/${hosted.repo}` : fetch.displayUrl
      return findRepositoryWebLink(address, hosts) ?? []
    })
  // The separator is part of what follows, so without a link the menu doesn't end in a stray line.
  if (!link) return null
  return (
    <>
      <DropdownMenuSeparator />
      <DropdownMenuItem onClick={() => void openExternalLink(link.url)}>
        <Icon name={link.provider} />
        {t('gitView.header.openRepository', { provider: link.provider === 'github' ? 'GitHub' : 'GitLab' })}
      </DropdownMenuItem>
    </>
  )
}

/** The dialog that was opened last. It stays on the page while it closes. */
export function GitDialogs({ directory, name, onClose }: { directory: string; name: GitDialogName | null; onClose: () => void }) {
  // Keeps the last name that wasn't null. When `name` goes from 'stashes' to null, `shown` stays
  // 'stashes' and the dialog is drawn once more with `open` false, which gives it time to close.
  const [shown, setShown] = useState(name)
  // Setting state while rendering makes React start over at once, before the old dialog is drawn
  // for the new name. The comparison ends this after one round; without it the component would
  // render forever.
  if (name && name !== shown) setShown(name)
  if (!shown) return null
  // Opening is up to `name` alone, so `onOpenChange` passes on just the wish to close. A dialog
  // whose code fails to load is closed as well; otherwise its name would stay set with nothing to
  // show for it.
  const dialog = (load: LoadView<DialogProps>) => (
    <LateDialog
      load={load}
      props={{ directory, open: name !== null, onOpenChange: (open) => !open && onClose() }}
      isOpen={name !== null}
      onFailure={onClose}
    />
  )
  if (shown === 'stashes') return dialog(loadStashes)
  if (shown === 'update') return dialog(loadUpdate)
  if (shown === 'update-from-original') return dialog(loadUpdateFromOriginal)
  if (shown === 'integrate') return dialog(loadIntegrate)
  if (shown === 'remotes') return dialog(loadRemotes)
  // Only 'history' and 'graph' get this far, and they serve as the mode. A new name needs a line
  // of its own above, or it ends up here.
  const props = { directory, mode: shown, open: name !== null, onOpenChange: (open: boolean) => !open && onClose() }
  return <LateDialog load={loadHistory} props={props} isOpen={name !== null} onFailure={onClose} />
}
