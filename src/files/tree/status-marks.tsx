import { fileStatusOf } from '../../git/changes/file-status'
import { StatusLetter } from '../../git/changes/status-letter'
import { useI18n } from '../../i18n/i18n-provider'

// What stands behind the names in trees of files.

/** `gitLetter`: what git says of the file, if it has changed. */
export function FileStatusMarks({ isOpen, gitLetter }: { isOpen: boolean; gitLetter: string | undefined }) {
  return (
    <>
      {isOpen && <span aria-hidden="true" className="size-1.5 shrink-0 rounded-full bg-faint-foreground" />}
      {gitLetter && <StatusLetter status={fileStatusOf(gitLetter)} />}
    </>
  )
}

export function ChangeCount({ count }: { count: number }) {
  const { t } = useI18n()
  const label = t(count === 1 ? 'contextRail.surface.git.changesCountTooltipSingle' : 'contextRail.surface.git.changesCountTooltipPlural', { count })
  return <span title={label} className="shrink-0 px-0.5 text-meta text-muted-foreground tabular-nums">{count}</span>
}
