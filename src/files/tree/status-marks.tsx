import { fileStatusOf } from '../../git/changes/file-status'
import { StatusLetter } from '../../git/changes/status-letter'
import { useI18n } from '../../i18n/i18n-provider'
import type { FileMark } from './git-marks'

// What stands behind the names in trees of files.

const letters = { 'git-added': 'A', 'git-modified': 'M', 'git-deleted': 'D' }

export function FileStatusMarks({ isOpen, status }: { isOpen: boolean; status: FileMark | undefined }) {
  return (
    <>
      {isOpen && <span aria-hidden="true" className="size-1.5 shrink-0 rounded-full bg-faint-foreground" />}
      {status && <StatusLetter status={fileStatusOf(letters[status])} />}
    </>
  )
}

export function ChangeCount({ count }: { count: number }) {
  const { t } = useI18n()
  const label = t(count === 1 ? 'contextRail.surface.git.changesCountTooltipSingle' : 'contextRail.surface.git.changesCountTooltipPlural', { count })
  return <span title={label} className="shrink-0 px-0.5 text-meta text-muted-foreground tabular-nums">{count}</span>
}
