/*
 * Shows the diff of a pull request in a dialog, as one folding section for each file.
 * ChangesDialog asks usePullDiff for the diff, splits the text with listPatchedFiles and decides
 * which files start open. From then on each ChangedFile keeps its own state.
 */
import { useMemo, useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import type { PullReference } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { ToolDiffBlock } from '../../kit/diffs/tool-diff-block'
import { listPatchedFiles, type PatchedFile } from '../../lib/patched-files'
import { Dialog, DialogContent, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { FileNameAndFolder } from '../../ui/text/file-name-and-folder'
import { usePullDiff } from '../data/references'
import { itemLabel } from './item-looks'

/** In characters. Longer files open when somebody asks for them, and only so many at once. */
const shortPatch = 20_000
/**
 * Counts places in the list, not open files. A file of 25,000 characters at index 3 stays shut and
 * still uses up its place, so index 12 starts shut all the same.
 */
const firstOpen = 12

type ChangesDialogProps = { onClose(): void; pull: PullReference; context: SourceControlContext }

/** All that a pull request changes, file by file, also where its branch isn't here. */
export function ChangesDialog({ onClose, pull, context }: ChangesDialogProps) {
  const { t } = useI18n()
  // With other commits it is another diff.
  const { value, failure, reload } = usePullDiff({ context, number: pull.number, headSha: pull.headSha })
  // The cache keeps the same `value` object while it reads again, so the diff is split anew only
  // when another answer arrives.
  const files = useMemo(() => listPatchedFiles(value?.diff ?? ''), [value])
  // `open` is fixed: closing only calls `onClose`, and the caller has to stop rendering the
  // dialog. A failure is shown only while there is no value, so a diff that was read once stays
  // when reading it again fails. `isCut` without files means too large; with files it adds a note
  // below them.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="h-[85dvh] max-w-5xl gap-0 overflow-hidden p-0">
        <header className="flex h-13 shrink-0 items-center border-b ps-4 pe-12">
          <DialogTitle>{t('references.picker.changes.title', { reference: itemLabel(pull) })}</DialogTitle>
        </header>
        {!value && failure && <LoadFailure title={t('references.picker.changes.failed')} onTryAgain={reload}>{failure}</LoadFailure>}
        {!value && !failure && <Placeholder isBusy title={t('references.picker.loading')} />}
        {value && files.length === 0 && <Placeholder title={t(value.isCut ? 'references.picker.changes.tooLarge' : 'references.picker.changes.none')} />}
        {files.length > 0 && (
          <ScrollableOverlay outerClassName="min-h-0 flex-1" preventOverscroll disableHorizontal tabIndex={0}>
            <ul className="flex flex-col divide-y">
              {files.map((file, index) => <ChangedFile key={file.path} file={file} isOpenAtFirst={index < firstOpen && file.patch.length <= shortPatch} />)}
            </ul>
            {value?.isCut && <p className="p-4 text-muted-foreground">{t('references.picker.changes.cut')}</p>}
          </ScrollableOverlay>
        )}
      </DialogContent>
    </Dialog>
  )
}

/**
 * The diff block is mounted only while the file is open, so shut files cost no rendering of their
 * patch.
 */
function ChangedFile({ file, isOpenAtFirst }: { file: PatchedFile; isOpenAtFirst: boolean }) {
  // Read on mounting only. Files are keyed by path, so what the user opened or shut stays when the
  // diff is read again.
  const [isOpen, setOpen] = useState(isOpenAtFirst)
  return (
    <li>
      <button type="button" aria-expanded={isOpen} className="sticky top-0 z-10 flex h-9 w-full items-center gap-2 bg-elevated px-4 hover:bg-hover" onClick={() => setOpen(!isOpen)}>
        <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="text-muted-foreground" />
        <FileNameAndFolder path={file.path} />
      </button>
      {isOpen && <div className="overflow-x-auto"><ToolDiffBlock diff={file.patch} filePath={file.path} /></div>}
    </li>
  )
}
