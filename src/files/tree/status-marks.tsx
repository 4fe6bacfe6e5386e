import { useI18n } from '../../i18n/i18n-provider'
import type { ChangeCounts, FileMark } from './git-marks'

// What stands behind the names in trees of files.

const letters = {
  'git-added': { code: 'A', color: 'text-success', label: 'sidebarFilesTree.status.added' },
  'git-modified': { code: 'M', color: 'text-warning', label: 'sidebarFilesTree.status.modified' },
  'git-deleted': { code: 'D', color: 'text-error', label: 'sidebarFilesTree.status.deleted' },
} as const

export function FileStatusMarks({ isOpen, status }: { isOpen: boolean; status: FileMark | undefined }) {
  const { t } = useI18n()
  const letter = status && letters[status]
  return (
    <>
      {isOpen && <span aria-hidden="true" className="size-1.5 shrink-0 rounded-full bg-info" />}
      {letter && (
        <span title={t(letter.label)} className={`w-3 shrink-0 text-center text-micro font-medium ${letter.color}`}>
          <span aria-hidden="true">{letter.code}</span>
          <span className="sr-only">{t(letter.label)}</span>
        </span>
      )}
    </>
  )
}

export function ChangeCountBadge({ badge: { modified, added } }: { badge: ChangeCounts }) {
  return (
    <span className="flex shrink-0 gap-1 text-micro tabular-nums">
      {modified > 0 && <span className="text-warning">M{modified}</span>}
      {added > 0 && <span className="text-success">+{added}</span>}
    </span>
  )
}
