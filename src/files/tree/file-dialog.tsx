/*
 * Shows one form for four tasks: making a file, making a folder, renaming and deleting. Submitting
 * picks the operation, which answers with a text that says what went wrong, or with null. Null
 * moves the focus on and closes the dialog; a text is shown in it, and the user can try again. For
 * a deletion, the state of the file or folder is read when the dialog opens and handed over with
 * the order, so that the two can be compared.
 */
import { useCallback, useEffect, useRef, useState, type FormEvent } from 'react'
import { findNestedRepositories } from '../../git/state/nested-repositories'
import { useI18n } from '../../i18n/i18n-provider'
import type { FilesApi } from '../../runtime/files/files-api'
import { readRepository } from '../../sessions/worktrees/read-repository'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Input } from '../../ui/input'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { listUnsavedFiles } from '../../kit/files/file-drafts'
import { createFile, createFolder, deleteNode, joinPath, nameFolder, renameNode } from './file-operations'
import type { TreeScope } from './folder-listings'
import type { TreeNode } from './tree-rows'

export type FileDialogRequest = {
  /** In the folder `node`, or with `node` itself. */
  kind: 'createFile' | 'createFolder' | 'rename' | 'delete'
  node: TreeNode
}

type FileDialogProps = {
  request: FileDialogRequest
  isOpen: boolean
  files: FilesApi
  scope: TreeScope
  onClose(): void
  /** What the next keys of the tree are for: a folder that was just made, or what takes the place of what was deleted. */
  onGoOn(path: string): void
  /** Where the focus goes then. */
  findFocus(): HTMLElement | null
}

/** Asks for a name, or before something is deleted. It stays open with what went wrong. */
export function FileDialog({ request, isOpen, files, scope, onClose, onGoOn, findFocus }: FileDialogProps) {
  const { t } = useI18n()
  const { kind, node } = request
  const inputRef = useRef<HTMLInputElement>(null)
  const cancelRef = useRef<HTMLButtonElement>(null)
  // Read from the request at the first render only. The tree gives each request its own key, so
  // the name, the complaint and the refs below start afresh.
  const [name, setName] = useState(kind === 'rename' ? node.name : '')
  const [complaint, setComplaint] = useState<string | null>(null)
  const [isSubmitting, setSubmitting] = useState(false)
  /** Deleting a large folder takes its time. Whoever goes on meanwhile hears only of a failure. */
  const hasLeft = useRef(false)
  const isDeleting = kind === 'delete'
  /** The editor of a new file takes the focus. */
  const isFileMade = useRef(false)
  // The promise is kept, not its result: whoever confirms before the state has been read makes
  // `run` wait for it. It stays undefined where the host has no `readState`.
  const askedState = useRef<Promise<string | null | undefined>>(undefined)
  /** Whatever is written from then on is not lost unasked. A program may go on writing: who has been told of that once can still delete. */
  const readState = useCallback(
    (namesOnly = false) => {
      // A failed read becomes null, so waiting for it in `run` can't throw.
      askedState.current = files.readState?.(node.path, { namesOnly }).catch(() => null)
    },
    [files, node.path],
  )
  useEffect(() => {
    if (isDeleting) readState()
  }, [isDeleting, readState])

  // Answers with the complaint, or null when all went well. For the two that create, `node` is the
  // folder around the new name; for the others it is the thing itself.
  const run = async () => {
    const typed = name.trim()
    if (kind === 'createFile') return createFile(files, scope, node.path, typed)
    if (kind === 'createFolder') return createFolder(files, scope, node.path, typed)
    return isDeleting ? deleteNode(files, scope, node, await askedState.current) : renameNode(files, scope, node, typed)
  }
  const submit = async (event: FormEvent) => {
    event.preventDefault()
    // `renameNode` does not refuse an empty name itself, so a blank one has to stop here.
    if (isSubmitting || (!isDeleting && !name.trim())) return
    setSubmitting(true)
    const failure = await run()
    // Nothing below may run after leaving: the tree may show another dialog by then, and `onClose`
    // would close that one.
    if (hasLeft.current) return void (failure && toast.error(failure, { description: isDeleting ? node.name : name.trim() }))
    setSubmitting(false)
    setComplaint(failure)
    // Set before `onClose`, because `finalFocus` reads it when the dialog closes.
    isFileMade.current = failure === null && kind === 'createFile'
    // The name may hold several folders: "a/b" made in /p goes on at /p/a/b.
    if (failure === null && kind === 'createFolder') onGoOn(joinPath(node.path, name.trim()))
    if (failure === null && isDeleting) onGoOn(node.path)
    // After a failed deletion the state is read again, so that the next attempt speaks of what is
    // there now. That something has changed is recognised by its text, so this key must stay the
    // one `deleteNode` answers with.
    if (failure === null) onClose()
    else if (isDeleting) readState(failure === t('dialog.common.hasChanged'))
    else if (inputRef.current) selectStem(inputRef.current, node)
  }

  // Leaving does not stop an operation under way; it only makes `submit` report a failure as a
  // toast. Cancel can call `onClose` directly, as it is disabled while something runs.
  const leave = () => {
    hasLeft.current = true
    onClose()
  }

  // The link is asked about first: a link to a folder is deleted as a link and gets no warning
  // about repositories.
  const deletion = node.isLink ? 'deleteLink' : node.type === 'directory' ? 'deleteFolder' : 'deleteFile'
  const texts = isDeleting ? deletion : kind
  const description = isDeleting
    ? t(`sidebarFilesTree.dialog.${deletion}.description`)
    : kind !== 'rename' && t('sidebarFilesTree.dialog.create.description', { path: nameFolder(scope.root, node.path) })
  // A deletion starts with the focus on Cancel, so that an Enter pressed too early deletes
  // nothing.
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && leave()}>
      <DialogContent
        className="max-w-md"
        initialFocus={isDeleting ? cancelRef : inputRef}
        finalFocus={() => (isFileMade.current ? false : findFocus())}
      >
        <form className="contents" onSubmit={submit}>
          <DialogHeader>
            <DialogTitle className="wrap-anywhere">{t(`sidebarFilesTree.dialog.${texts}.title`, { name: node.name })}</DialogTitle>
            {description && <DialogDescription className="wrap-anywhere">{description}</DialogDescription>}
          </DialogHeader>
          {isDeleting && listUnsavedFiles(node.path).length > 0 && (
            <p className="text-warning">{t('sidebarFilesTree.dialog.delete.unsaved')}</p>
          )}
          {isDeleting && deletion === 'deleteFolder' && <RepositoryWarning folder={node.path} />}
          {!isDeleting && (
            <Input
              ref={inputRef}
              value={name}
              aria-label={t('sidebarFilesTree.dialog.name')}
              placeholder={t('sidebarFilesTree.dialog.name')}
              aria-invalid={complaint !== null}
              onChange={(event) => {
                setName(event.target.value)
                // The complaint was about the name before this change.
                setComplaint(null)
              }}
              onFocus={({ currentTarget }) => selectStem(currentTarget, node)}
            />
          )}
          {complaint && (
            <p role="alert" className="wrap-anywhere text-error">
              {complaint}
            </p>
          )}
          <DialogFooter>
            <Button ref={cancelRef} variant="outline" size="sm" disabled={isSubmitting} onClick={onClose}>
              {t('dialog.common.actions.cancel')}
            </Button>
            <Button
              type="submit"
              size="sm"
              variant={isDeleting ? 'destructive' : 'default'}
              disabled={isSubmitting || (!isDeleting && !name.trim())}
            >
              {isSubmitting && <Spinner className="size-3.5" />}
              {t(`sidebarFilesTree.dialog.${kind === 'createFile' || kind === 'createFolder' ? 'create' : kind}`)}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

/** What was committed there and never pushed is kept nowhere else. */
function RepositoryWarning({ folder }: { folder: string }) {
  const { t } = useI18n()
  // Two lookups run side by side, and either is enough to warn: the folder is itself the root of a
  // repository, or some lie inside it. A folder that is merely part of a repository does not
  // count.
  const [isNeeded, setNeeded] = useState(false)
  useEffect(() => {
    // An answer that comes after the folder has changed or the dialog has gone is dropped.
    let isCurrent = true
    const warn = () => isCurrent && setNeeded(true)
    // A repository that can't be read gives no warning.
    readRepository(folder).then(
      ({ repository }) => repository?.worktreeRoot === folder && warn(),
      () => {},
    )
    findNestedRepositories(folder).then(
      (found) => found.length > 0 && warn(),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [folder])
  return (
    isNeeded && (
      <p role="status" className="text-warning">
        {t('sidebarFilesTree.dialog.delete.repository')}
      </p>
    )
  )
}

/** Somebody who renames a file seldom means its ending. */
function selectStem(input: HTMLInputElement, { type }: TreeNode): void {
  // "notes.test.ts" has its last dot at 10, so "notes.test" is selected. In ".gitignore" the dot
  // is at 0 and the whole name is selected, as it is for a folder called "v1.2".
  const dot = input.value.lastIndexOf('.')
  input.setSelectionRange(0, type === 'file' && dot > 0 ? dot : input.value.length)
}
