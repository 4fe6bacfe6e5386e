/*
 * Sends chosen files into one folder in small groups, sorts the answers into uploaded, already
 * there and failed, and then reports each kind. The page picks files through a hidden input or
 * passes them in directly, and both ways end in the same inner function. Files that are already
 * there are put into a dialog, whose confirmation sends just those again with overwriting on. A
 * ref lets one run go at a time, so the uploadElements must be rendered for picking and for the
 * question to work.
 */
import { useCallback, useRef, useState, type ReactNode } from 'react'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { groupBy } from '../../lib/collections'
import { isFileSystemError } from '../../runtime/files/files-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { toast } from '../../ui/toast'
import { useLastShown } from '../../ui/use-last-shown'
import { useFilesApi } from '../../kit/files/files-api'
import { describeOrExcuse, joinPath, nameFolder } from './file-operations'

type UploadOptions = { root: string; refreshDirectory: (path: string) => Promise<void> }

type FileTreeUpload = {
  canUpload: boolean
  /** The folder that files are being uploaded to. */
  uploadingDirectory: string | null
  /**
   * Has no way to ask for overwriting. That is left to the dialog's button.
   */
  uploadFiles(folder: string, files: readonly File[]): Promise<void>
  /** Lets the user choose files for the folder. */
  pickFiles(folder: string): void
  /** What the two need on the page. */
  uploadElements: ReactNode
}

type Conflict = { folder: string; files: readonly File[] }
/**
 * The two good or undecided ends are strings and a failure is an object. The sorting below tells
 * them apart by typeof.
 */
type Outcome = 'uploaded' | 'conflict' | { reason: string }

/** This many files are sent at once. */
const batchSize = 3

/** The server would take the rest of such a name for a way to another folder. */
function canBeUploaded({ name }: File): boolean {
  // Refuses 'a/b', 'a\b' and '..', but lets 'a..b' through, as dots matter only when they are the
  // whole name.
  return !/[/\\]/.test(name) && !['', '.', '..'].includes(name)
}

/** Uploads into the folders of a tree, one lot after the other, and asks before a file is replaced. */
export function useFileTreeUpload({ root, refreshDirectory }: UploadOptions): FileTreeUpload {
  const { t } = useI18n()
  const files = useFilesApi()
  const inputRef = useRef<HTMLInputElement>(null)
  // Kept from the click until the input reports its files, which is a later event. Nothing is
  // drawn from it, so a ref is enough.
  const pickedFolder = useRef<string | null>(null)
  // A ref besides the state, because a second call before the next render would still read the old
  // state and start another run.
  const isRunning = useRef(false)
  const [uploadingDirectory, setUploadingDirectory] = useState<string | null>(null)
  const [conflict, setConflict] = useState<Conflict | null>(null)
  // The dialog opens by conflict but takes its text from here, since conflict is null as soon as
  // the question is answered.
  const shownConflict = useLastShown(conflict)

  async function uploadFiles(folder: string, chosen: readonly File[], overwrite = false): Promise<void> {
    const { uploadFile } = files ?? {}
    if (!uploadFile || chosen.length === 0) return
    if (isRunning.current) return void toast.warning(t('sidebarFilesTree.toast.uploadBusy'))
    isRunning.current = true
    setUploadingDirectory(folder)
    const runtime = captureRuntime()
    // Turns what goes wrong into an outcome instead of rejecting, so one bad file doesn't end the
    // Promise.all for the others.
    const upload = async (file: File): Promise<Outcome> => {
      if (!canBeUploaded(file)) return { reason: t('sidebarFilesTree.toast.unusableName') }
      try {
        // Asked again before each file, as the runtime may change between groups. Inside the try,
        // a throw becomes the reason for this file.
        runtime.assertCurrent()
        await uploadFile(joinPath(folder, file.name), file, { overwrite })
        return 'uploaded'
      } catch (error) {
        // With overwriting on, a taken name is an ordinary failure. Otherwise the same question
        // would come up again.
        const isTaken = !overwrite && isFileSystemError(error) && error.reason === 'already-exists'
        return isTaken ? 'conflict' : { reason: describeOrExcuse(error) }
      }
    }
    // Filled in the order of the chosen files, so the same index fits both lists. Seven files go
    // out as groups of 3, 3 and 1, each waiting for the one before.
    const outcomes: Outcome[] = []
    for (let next = 0; next < chosen.length; next += batchSize) {
      outcomes.push(...(await Promise.all(chosen.slice(next, next + batchSize).map(upload))))
    }
    const filesThat = (outcome: 'uploaded' | 'conflict') => chosen.filter((_file, index) => outcomes[index] === outcome)
    const [uploaded, conflicts] = [filesThat('uploaded'), filesThat('conflict')]
    const failed = outcomes.flatMap((outcome, index) => (typeof outcome === 'string' ? [] : { ...outcome, name: chosen[index]!.name }))
    if (uploaded.length > 0) {
      // The listing is read once for the whole lot, and not at all if the runtime has changed. The
      // message about the uploaded files still appears.
      if (runtime.isCurrent()) await refreshDirectory(folder)
      toast.success(t('sidebarFilesTree.toast.uploaded', { count: uploaded.length }))
    }
    if (failed.length > 0) {
      // Most often all have the same reason.
      const byReason = groupBy(failed, ({ reason }) => reason)
      // One line for each reason: two files refused for the same cause share a line with both
      // names.
      const description = [...byReason]
        .map(([reason, those]) => t('common.labelled', { label: formatList(those.map(({ name }) => name)), value: reason }))
        .join('\n')
      toast.error(t('sidebarFilesTree.toast.uploadFailed', { count: failed.length }), { description })
    }
    if (conflicts.length > 0 && runtime.isCurrent()) setConflict({ folder, files: conflicts })
    isRunning.current = false
    setUploadingDirectory(null)
  }

  const pickFiles = useCallback((folder: string) => {
    pickedFolder.current = folder
    inputRef.current?.click()
  }, [])

  const uploadElements = (
    <>
      <input
        ref={inputRef}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          // Copied before the input is cleared, because clearing empties its list of files.
          // Without clearing, choosing the same file again would bring no change event.
          const chosen = [...(currentTarget.files ?? [])]
          currentTarget.value = ''
          if (pickedFolder.current) void uploadFiles(pickedFolder.current, chosen)
        }}
      />
      <Dialog open={conflict !== null} onOpenChange={(isOpen) => !isOpen && setConflict(null)}>
        <DialogContent className="max-w-md">
          <DialogHeader>
            <DialogTitle>{t('sidebarFilesTree.dialog.uploadConflicts.title')}</DialogTitle>
            <DialogDescription>
              {t('sidebarFilesTree.dialog.uploadConflicts.description', { path: nameFolder(root, shownConflict?.folder ?? root) })}
            </DialogDescription>
          </DialogHeader>
          <ul className="max-h-48 overflow-y-auto rounded-lg border px-3 py-2">
            {shownConflict?.files.map(({ name }) => (
              <li key={name} title={name} className="truncate">
                <bdi>{name}</bdi>
              </li>
            ))}
          </ul>
          <DialogFooter>
            <Button variant="outline" size="sm" onClick={() => setConflict(null)}>
              {t('dialog.common.actions.cancel')}
            </Button>
            <Button
              variant="destructive"
              size="sm"
              onClick={() => {
                setConflict(null)
                // Still the conflict of this render: setting the state to null doesn't change the
                // constant that this handler holds.
                if (conflict) void uploadFiles(conflict.folder, conflict.files, true)
              }}
            >
              {t('sidebarFilesTree.dialog.uploadConflicts.replace')}
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </>
  )

  return {
    canUpload: files?.uploadFile !== undefined,
    uploadingDirectory,
    // Leaves out the third parameter, so callers can't turn overwriting on.
    uploadFiles: (folder, chosen) => uploadFiles(folder, chosen),
    pickFiles,
    uploadElements,
  }
}
