import { fileStatusOf } from '../../git/changes/file-status'
import { StatusLetter } from '../../git/changes/status-letter'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { useIsUnsaved } from '../view/use-is-unsaved'
import type { ChangeCounts } from './git-marks'

// What stands behind the names in trees of files.

/** `gitLetter`: what git says of the file, if it has changed. */
export function FileStatusMarks({ path, isOpen, gitLetter }: { path: string; isOpen: boolean; gitLetter: string | undefined }) {
  // Another window may have closed the file, and this one have text of its own for it.
  const isUnsaved = useIsUnsaved(path)
  return (
    <>
      {(isOpen || isUnsaved) && <OpenMark isUnsaved={isUnsaved} />}
      {gitLetter && <StatusLetter status={fileStatusOf(gitLetter)} />}
    </>
  )
}

/** A ring, and a full dot as on the file's tab while it has unsaved text. */
function OpenMark({ isUnsaved }: { isUnsaved: boolean }) {
  const { t } = useI18n()
  const label = isUnsaved ? t('filesView.state.unsaved') : undefined
  return (
    <span
      role={label && 'img'}
      aria-label={label}
      title={label}
      className={`size-2 shrink-0 rounded-full ${isUnsaved ? 'bg-primary' : 'border border-faint-foreground'}`}
    />
  )
}

/** Of the files below a folder. */
export function ChangeCount({ modified, added }: ChangeCounts) {
  const { t } = useI18n()
  const count = modified + added
  if (count === 0) return null
  const label = t(
    byCount(count, 'contextRail.surface.git.changesCountTooltipSingle', 'contextRail.surface.git.changesCountTooltipPlural'),
    { count },
  )
  return (
    <span dir="ltr" title={label} className="flex shrink-0 gap-1.5 px-0.5 text-meta tabular-nums">
      {modified > 0 && <span className="text-warning">M{modified}</span>}
      {added > 0 && <span className="text-success">+{added}</span>}
    </span>
  )
}
