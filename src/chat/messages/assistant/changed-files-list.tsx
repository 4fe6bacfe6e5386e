/*
 * Shows a turn's changed files as a row of chips, a few at first and the rest behind a button. The
 * list works out the folder labels and one shared open function, and hands both down to the chips.
 * That function shows a diff where the window offers one outside the editor, and otherwise is
 * whatever file opener there is, possibly none.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { disambiguateFileNames } from '../../../lib/disambiguate-file-names'
import { revealHiddenCharacters } from '../../../lib/hidden-characters'
import { pathBaseName } from '../../../lib/paths'
import { FileIcon } from '../../../ui/icons/file-icon'
import { Icon } from '../../../ui/icons/icon'
import { DiffCountsText } from '../../../kit/diffs/diff-counts'
import { useFileOpener } from '../../tools/open-tool-file'
import type { TurnChangedFile } from '../../transcript/turns/turn-types'
import { fileChipClasses } from '../attachments/file-chip-classes'

const shownAtFirst = 4

type ChangedFilesListProps = {
  files?: readonly TurnChangedFile[]
  /** The message that ended the turn. */
  answer?: string
  isLatestTurn?: boolean
}

/** The files that a turn has changed. Each opens its changes, where this window can show them. */
export function ChangedFilesList({ files = [], answer, isLatestTurn }: ChangedFilesListProps) {
  const { t } = useI18n()
  const [isExpanded, setExpanded] = useState(false)
  const { openDiff, openFile, isEditor } = useFileOpener()
  // Comes after the hooks, whose number must be the same in each render, even when files appear
  // later.
  if (files.length === 0) return null

  // Made from the whole list, not just the chips in view, so a chip's folder doesn't change when
  // the list is expanded. The map is looked up by full path.
  const folders = disambiguateFileNames(files.map(({ file }) => file))
  // Zero or negative when everything fits: 3 files give -1 and no button, 6 files give 2 and a
  // button that reads "+2".
  const hidden = files.length - shownAtFirst
  const toggleLabel = isExpanded ? t('chat.changedFiles.actions.showFewer') : t('chat.changedFiles.actions.otherFiles', { count: hidden })
  // The editor compares by a patch, and a whole turn has none.
  const open = openDiff && !isEditor ? (path: string) => openDiff(path, { patch: '', answer, isOfLastTurn: isLatestTurn }) : openFile
  return (
    <div
      role="group"
      aria-label={t('chat.changedFiles.title')}
      data-message-actions="true"
      className="flex flex-wrap gap-1.5 py-1.5 pointer-coarse:gap-y-2 select-none"
    >
      {files.slice(0, isExpanded ? undefined : shownAtFirst).map((change) => (
        <ChangedFileChip key={change.file} change={change} folder={folders.get(change.file)} onOpen={open} />
      ))}
      {hidden > 0 && (
        <button
          type="button"
          aria-expanded={isExpanded}
          aria-label={toggleLabel}
          title={toggleLabel}
          className={`${fileChipClasses.clickable} text-muted-foreground tabular-nums`}
          onClick={() => setExpanded(!isExpanded)}
        >
          {isExpanded ? <Icon name="arrow-up-s" className="size-3.5" /> : <span dir="ltr">+{hidden}</span>}
        </button>
      )}
    </div>
  )
}

/** `folder` tells the file from others of its name. */
function ChangedFileChip({ change, folder, onOpen }: { change: TurnChangedFile; folder?: string; onOpen?(path: string): void }) {
  // The counts are shown when both are there. A count of 0 is still a count and is passed on,
  // while undefined for either one leaves out the pair.
  const { file, additions, deletions } = change
  const content = (
    <>
      <FileIcon filePath={file} className="size-3.5" />
      <span className="max-w-52 truncate">{revealHiddenCharacters(pathBaseName(file))}</span>
      {folder && <span className="max-w-32 truncate text-muted-foreground">{folder}</span>}
      {additions !== undefined && deletions !== undefined && <DiffCountsText added={additions} removed={deletions} />}
    </>
  )
  // With nothing to open, the chip is a span, so that it neither takes the focus nor looks
  // clickable.
  if (!onOpen)
    return (
      <span dir="ltr" title={file} className={fileChipClasses.chip}>
        {content}
      </span>
    )
  return (
    <button type="button" dir="ltr" title={file} className={fileChipClasses.clickable} onClick={() => onOpen(file)}>
      {content}
    </button>
  )
}
