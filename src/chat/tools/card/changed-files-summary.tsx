/*
 * Lists the files of a call that touched several, each with its line counts and, where possible, a
 * button that opens its diff. The entries come from the call's metadata, and the opener from a
 * hook that may offer no diff view; then the names are plain text.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../../lib/hidden-characters'
import type { ToolMetadata } from '../../../runtime/opencode/records'
import { Button } from '../../../ui/button'
import { FileIcon } from '../../../ui/icons/file-icon'
import { DiffCountsText } from '../../../kit/diffs/diff-counts'
import { firstChangedLine } from '../../../kit/diffs/patch-text'
import { collectChangedFiles, isDeletedFile } from '../../../kit/diffs/tool-changes'
import { useFileOpener } from '../open-tool-file'

type ChangedFilesSummaryProps = { metadata: ToolMetadata | undefined; currentDirectory: string; showFileIcons: boolean }

/** The files of a call that changed more than one. */
export function ChangedFilesSummary({ metadata, currentDirectory, showFileIcons }: ChangedFilesSummaryProps) {
  const { t } = useI18n()
  const { openDiff } = useFileOpener()
  const entries = collectChangedFiles(metadata, currentDirectory)
  if (entries.length <= 1) return null
  return (
    <ul className="flex flex-wrap gap-x-1 ps-5.5">
      {entries.map(({ file, path, name, added, removed }) => {
        // A file without a patch gets an empty one, so its button still works and passes a string
        // on.
        const { patch = '' } = file
        const label = t('common.labelled', { label: t('chat.toolPart.openFileDiff'), value: path })
        // The counts appear as soon as one of them is known, and the other is then shown as 0:
        // added 3 with removed null reads as 3 and 0. With both null there are no figures.
        const content = (
          <>
            {showFileIcons && <FileIcon filePath={path} className="size-3.5" />}
            <bdi className={`truncate font-mono text-meta font-normal ${isDeletedFile(file) ? 'line-through' : ''}`}>
              {revealHiddenCharacters(name)}
            </bdi>
            {(added !== null || removed !== null) && <DiffCountsText added={added ?? 0} removed={removed ?? 0} />}
          </>
        )
        // The path serves as the key, so it has to be unique within the list. A deleted file is
        // struck through and gets no button even where diffs can be opened.
        return (
          <li key={path} className="flex min-w-0">
            {openDiff && !isDeletedFile(file) ? (
              <Button
                variant="ghost"
                size="xs"
                className="min-w-0 shrink"
                aria-label={label}
                title={label}
                onClick={() => openDiff(path, { line: firstChangedLine(patch), patch })}
              >
                {content}
              </Button>
            ) : (
              <span title={path} className="flex h-6 min-w-0 items-center gap-1.5 px-2 text-muted-foreground">
                {content}
              </span>
            )}
          </li>
        )
      })}
    </ul>
  )
}
