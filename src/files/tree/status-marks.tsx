import { fileStatusOf } from '../../git/changes/file-status'
import { StatusLetter } from '../../git/changes/status-letter'
import { useI18n } from '../../i18n/i18n-provider'
import { useIsUnsaved } from '../view/use-is-unsaved'

// What stands behind the names in trees of files.

/** `gitLetter`: what git says of the file, if it has changed. */
export function FileStatusMarks({ path, isOpen, gitLetter }: { path: string; isOpen: boolean; gitLetter: string | undefined }) {
  return (
    <>
      {isOpen && <OpenMark path={path} />}
      {gitLetter && <StatusLetter status={fileStatusOf(gitLetter)} />}
    </>
  )
}

/** A ring, and a full dot as on the file's tab while it has unsaved text. */
function OpenMark({ path }: { path: string }) {
  const { t } = useI18n()
  const isUnsaved = useIsUnsaved(path)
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

export function ChangeCount({ count }: { count: number }) {
  const { t } = useI18n()
  const label = t(count === 1 ? 'contextRail.surface.git.changesCountTooltipSingle' : 'contextRail.surface.git.changesCountTooltipPlural', { count })
  return <span title={label} className="shrink-0 px-0.5 text-meta text-muted-foreground tabular-nums">{count}</span>
}
