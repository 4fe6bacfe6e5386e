/*
 * Lets the user add projects through one dialog with two modes, adding folders and cloning a
 * repository. The typed path is split into a folder, which is listed, and a name, which together
 * make up the `target`. From target, ticks and listing the dialog derives what a submit would do
 * and whether it is allowed. Adding goes through `finish`, which closes the dialog on success and
 * gives it back to the user on failure. A clone runs first and then adds its folder in the same
 * way.
 */
import { useId, useMemo, useRef, useState, type FormEvent } from 'react'
import { isValidGitRemoteUrl } from '../../contract/git-network'
import { commitAs } from '../../git/identities/commit-as'
import { useProjectIdentity } from '../../git/identities/project-identity'
import { useI18n } from '../../i18n/i18n-provider'
import { toggleSetMember } from '../../lib/collections'
import { formatPathForDisplay, isPathWithin, normalizePath, parentDirectory, pathBaseName } from '../../lib/paths'
import { isDesktopLocalRuntime, pickDesktopDirectory } from '../../runtime/desktop-bridge'
import { useDeviceInfo } from '../../runtime/platform'
import { findChatInput } from '../../sessions/chat-scope'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useDirectoryShowHidden } from '../../shell/file-listing-switches'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { Input } from '../../ui/input'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { toast } from '../../ui/toast'
import { addFolder, addFolders } from './add-folders'
import type { AddProjectMode } from '../../shell/add-project-request'
import { CloneNotice } from './clone-notice'
import { FolderBrowser } from './folder-browser'
import { findRemoteAddress, joinTypedPath, listFolderEntries, readTypedPath, repositoryNameOf, unwrapPath } from './typed-path'
import { useClone } from './use-clone'
import { useFolderListing } from './use-folder-listing'

/**
 * `onClosed` is called when the closing has completed, not when it begins, so the owner can
 * unmount the dialog without cutting off its transition.
 */
type DirectoryExplorerDialogProps = { initialMode: AddProjectMode; onClosed(): void }

/** Adds projects: folders that are there, the clone of a repository, or a new folder, which takes a button of its own. */
export function DirectoryExplorerDialog({ initialMode, onClosed }: DirectoryExplorerDialogProps) {
  const { t } = useI18n()
  const urlId = useId()
  const [isOpen, setOpen] = useState(true)
  const [mode, setMode] = useState(initialMode)
  const [remoteUrl, setRemoteUrl] = useState('')
  const [urlProblem, setUrlProblem] = useState<string | null>(null)
  // Ticks are full paths and outlive a change of folder, so folders from several places can be
  // added together. They also survive a look at the clone mode, where they have no effect.
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set())
  const [isAdding, setAdding] = useState(false)
  const isClone = mode === 'clone'
  const dialogRef = useRef<HTMLDivElement>(null)
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const clone = useClone(isClone)
  const isCloning = clone.state.step === 'running'
  const isBusy = isAdding || isCloning
  // Pasted text may hold an address among other words, which is then preferred. Otherwise the
  // trimmed text is taken and checked on submit.
  const url = findRemoteAddress(remoteUrl) ?? remoteUrl.trim()
  // Gets an empty list until the address is valid, so half-typed ones are not looked up.
  const { identity, picker: identityPicker } = useProjectIdentity(isClone && isValidGitRemoteUrl(url) ? [url] : [])
  const { home, text, setText, open, typed, listing, entries, projectPaths } = useTypedFolder()

  // A typed name is that of the folder to clone into; without one the repository gives it.
  const target = joinTypedPath(isClone && !typed.name ? { ...typed, name: repositoryNameOf(url) } : typed)
  // Without a typed name or an address the target is no more than the parent folder, and the hint
  // below would announce a wrong destination.
  const hasCloneName = Boolean(typed.name || url)
  // Looks into the raw listing, not into `entries`, which depend on the switch for hidden folders.
  // A hidden folder typed by name thus counts as present.
  const isListed = listing.entries.some(({ name, isDirectory }) => isDirectory && name === typed.name)
  // While the listing is neither ready nor missing nothing counts as new, so the offer to create a
  // folder does not flash up with each change of folder.
  const isNew = listing.status === 'missing' || (listing.status === 'ready' && typed.name !== '' && !isListed)
  const addsTicked = !isClone && ticked.size > 0
  // The agent may do everything in a project, and Enter would be enough to give it all that the user has.
  const isTooWide = (path: string) => isPathWithin(home, path) && !projectPaths.has(path)
  // Ticks suffice by themselves, whatever is typed. A clone needs just a target here, because a
  // bad address is to be explained on submit rather than met with a dead button. A new folder is
  // refused, as it has its own button. With the home at /home/u, a target of /home is too wide,
  // unless it is a project already and is merely opened.
  const canConfirm =
    !isBusy && (addsTicked || (target !== '' && (isClone || (listing.status !== 'failed' && !isNew && !isTooWide(target)))))

  // An address in the field for the folder switches to the clone mode and moves over to the URL
  // field. `setText(null)` brings back the folder opened last. Coming from the add mode, the URL
  // field is not rendered yet, so its `autoFocus` does what the last line does when it is already
  // there.
  function changeFolder(next: string): void {
    const address = findRemoteAddress(next)
    if (!address) return setText(unwrapPath(next))
    setText(null)
    setMode('clone')
    changeUrl(address)
    document.getElementById(urlId)?.focus()
  }

  // A new address makes both the complaint about the old one and the failure of its clone
  // obsolete.
  function changeUrl(next: string): void {
    setRemoteUrl(next)
    setUrlProblem(null)
    clone.forgetFailure()
  }

  // After a success `isAdding` stays true on purpose: it keeps the buttons blocked while the
  // dialog closes, and `finalFocus` reads it to send the focus to the chat input. After a failure
  // it is reset, so the user can try again.
  async function finish(adding: Promise<boolean>): Promise<boolean> {
    setAdding(true)
    const isAdded = await adding
    if (isAdded) setOpen(false)
    else setAdding(false)
    return isAdded
  }

  /** What is a project already keeps who commits there. */
  async function addAs(paths: readonly string[], adding: Promise<boolean>): Promise<void> {
    // `projectPaths` is the set from the render that started the adding, so the folders added just
    // now still count as new.
    const added = paths.filter((path) => !projectPaths.has(path))
    if ((await finish(adding)) && identity) void commitAs(identity, added)
  }

  async function cloneAndAdd(): Promise<void> {
    if (!isValidGitRemoteUrl(url)) {
      // An empty field is told that an address is required, a wrong one that it is invalid. Either
      // way the focus goes back to it.
      setUrlProblem(t(url ? 'directoryExplorerDialog.clone.invalidUrl' : 'directoryExplorerDialog.toast.cloneUrlRequired'))
      return document.getElementById(urlId)?.focus()
    }
    // `target` is fixed by this call, so the folder added afterwards is the one cloned into.
    // Without a status, or after a cancel, the dialog stays open and the notice shows the state.
    const status = await clone.start({ remoteUrl: url, destinationPath: target, identityId: identity?.id })
    if (!status || status === 'cancelled') return
    // The folder is added whether or not the setup is complete. The warning follows only if the
    // adding worked, since it leads to a view of that folder.
    if (!(await finish(addFolder(target))) || status !== 'setup-required') return
    toast.warning(t('directoryExplorerDialog.clone.setupRequired'))
    // What is missing can be fetched there.
    useUIStore.getState().showContextSurface(target, 'git')
  }

  async function pickInSystemDialog(): Promise<void> {
    // The choice is opened in the browser of the dialog and not added at once, so the same checks
    // and the same button apply to it.
    const picked = await pickDesktopDirectory(t('common.pick.folder'), typed.folder)
    if (picked.success) open(picked.path)
  }

  function onSubmit(event: FormEvent): void {
    event.preventDefault()
    // The button is merely `aria-disabled` and can still be clicked, and Enter in a field submits
    // too. This line is what holds them back.
    if (!canConfirm) return
    if (isClone) void cloneAndAdd()
    else if (addsTicked) void addAs([...ticked], addFolders([...ticked]))
    else void addAs([target], addFolder(target))
  }

  // Follows the same order as `onSubmit`: clone, then ticks, then the typed folder. Change both
  // together, or the button will announce something else than it does. A target that is already a
  // project is opened, not added.
  const confirmLabel = isClone
    ? t('directoryExplorerDialog.actions.clone')
    : addsTicked
      ? t('directoryExplorerDialog.actions.addSelected', { count: ticked.size })
      : t(`directoryExplorerDialog.actions.${projectPaths.has(target) ? 'open' : 'add'}`, {
          name: pathBaseName(target) || target,
        })

  return (
    <Dialog
      open={isOpen}
      disablePointerDismissal={isCloning}
      onOpenChange={() => (isCloning ? clone.cancel() : setOpen(false))}
      onOpenChangeComplete={(isShown) => isShown || onClosed()}
    >
      {/* Of one height: what comes and goes takes its room from the list, and the buttons stay where they are. */}
      <DialogContent
        ref={dialogRef}
        className="h-152 max-w-xl scroll-pb-72"
        // A finger goes through the list, which a keyboard on the screen would cover.
        initialFocus={hasTouchOnlyPointer && !isClone ? dialogRef : undefined}
        finalFocus={() => !isAdding || (!isFingerAtWork() && findChatInput())}
      >
        <DialogHeader>
          <DialogTitle>{t('directoryExplorerDialog.title')}</DialogTitle>
          <DialogDescription>{t(`directoryExplorerDialog.description.${mode}`)}</DialogDescription>
        </DialogHeader>
        <SettingsSegmentedControl
          aria-label={t('directoryExplorerDialog.mode.label')}
          className="shrink-0"
          value={mode}
          options={(['add', 'clone'] as const).map((value) => ({
            value,
            label: t(`directoryExplorerDialog.mode.${value}`),
            disabled: isBusy,
          }))}
          onChange={setMode}
        />
        <form className="contents" onSubmit={onSubmit}>
          {isClone && (
            <div className="flex flex-col gap-1.5">
              <label htmlFor={urlId} className="text-meta text-muted-foreground">
                {t('directoryExplorerDialog.clone.url')}
              </label>
              <Input
                id={urlId}
                dir="ltr"
                autoFocus
                className="font-mono"
                placeholder="https://example.com/team/project.git"
                value={remoteUrl}
                readOnly={isBusy}
                aria-invalid={urlProblem !== null}
                aria-describedby={urlProblem ? `${urlId}-problem` : undefined}
                onChange={(event) => changeUrl(event.target.value)}
              />
              {urlProblem && (
                <p id={`${urlId}-problem`} role="alert" className="text-meta text-error">
                  {urlProblem}
                </p>
              )}
            </div>
          )}
          <FolderBrowser
            label={t(isClone ? 'directoryExplorerDialog.clone.destination' : 'directoryExplorerDialog.browse.path')}
            text={text}
            onTextChange={changeFolder}
            listing={listing}
            entries={entries}
            suggestsFirst={!isClone && isNew && entries[0]?.type === 'directory'}
            onOpen={open}
            projectPaths={projectPaths}
            ticks={
              isClone
                ? undefined
                : {
                    paths: ticked,
                    // No tick for what is a project already, nor for a folder that contains the
                    // home. This keeps such paths out of `ticked`, which `canConfirm` does not
                    // test again.
                    isOffered: (path) => !projectPaths.has(path) && !isTooWide(path),
                    onToggle: (path) => setTicked(toggleSetMember(ticked, path)),
                    // Adds this one folder and leaves the other ticks aside. If it works, the
                    // dialog closes and they are gone.
                    onQuickAdd: (path) => void addAs([path], addFolder(path)),
                  }
            }
            disabled={isBusy}
          >
            {isDesktopLocalRuntime() && (
              <Button variant="outline" disabled={isBusy} onClick={() => void pickInSystemDialog()}>
                {t('directoryExplorerDialog.actions.choose')}
              </Button>
            )}
          </FolderBrowser>
          {identityPicker}
          {/* On a small screen the rest goes by behind it. */}
          <div className="sticky -bottom-5 -m-5 -mt-4 flex flex-col gap-4 bg-elevated p-5 pt-4">
            {isClone && <CloneNotice state={clone.state} />}
            {isNew && !isClone && (
              <div role="status" className="flex items-center gap-2 text-muted-foreground">
                <span className="min-w-0 truncate">
                  {t('directoryExplorerDialog.browse.notThere', { path: formatPathForDisplay(target, home) })}
                </span>
                <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void finish(addFolder(target, { create: true }))}>
                  {t('directoryExplorerDialog.actions.create')}
                </Button>
              </div>
            )}
            <DialogFooter className="sm:items-center">
              <p className="min-w-0 grow truncate text-meta text-muted-foreground max-sm:order-last">
                {isClone ? (
                  hasCloneName && t('directoryExplorerDialog.clone.target', { path: formatPathForDisplay(target, home) })
                ) : (
                  <span className="pointer-coarse:hidden">{t('directoryExplorerDialog.browse.keys')}</span>
                )}
              </p>
              <Button variant="outline" onClick={() => (isCloning ? clone.cancel() : setOpen(false))}>
                {t(isCloning ? 'directoryExplorerDialog.actions.cancelClone' : 'directoryExplorerDialog.actions.cancel')}
              </Button>
              <Button type="submit" aria-disabled={!canConfirm} className="sm:max-w-56">
                <span className="truncate">{confirmLabel}</span>
              </Button>
            </DialogFooter>
          </div>
        </form>
      </DialogContent>
    </Dialog>
  )
}

/** The typed folder begins beside the active project: people keep theirs together. */
function useTypedFolder() {
  // Normalized like the project paths below, because they are compared as plain strings.
  const home = normalizePath(useDirectoryStore((state) => state.homeDirectory))
  const projects = useProjectsStore((state) => state.projects)
  const projectPaths = useMemo(() => new Set(projects.map(({ path }) => normalizePath(path))), [projects])
  // Strips a slash at the end before adding one, so there is exactly one: "~/code" and "~/code/"
  // both become "~/code/".
  const textOf = (path: string) => `${formatPathForDisplay(path, home).replace(/\/$/, '')}/`
  // Computed once, on mount. With /home/u/code/app active the dialog starts at "~/code/", and a
  // project activated later does not move it.
  const [opened, setOpened] = useState(() => {
    const parent = parentDirectory(useProjectsStore.getState().getActiveProject()?.path)
    return parent ? textOf(parent) : '~/'
  })
  /** Null: nothing since that folder was opened. */
  const [written, setText] = useState<string | null>(null)
  // `??` and not `||`: a field that the user has emptied holds '' and must stay empty instead of
  // jumping back to the opened folder.
  const text = written ?? opened
  const open = (path: string) => {
    setOpened(textOf(path))
    setText(null)
  }
  const typed = readTypedPath(text, home)
  // Follows the folder part alone, so typing a name filters the entries at hand without asking for
  // another folder.
  const listing = useFolderListing(typed.folder)
  const entries = listFolderEntries(typed, listing.entries, useDirectoryShowHidden())
  return { home, text, setText, open, typed, listing, entries, projectPaths }
}
