import { useI18n } from '../../i18n/i18n-provider'
import type { FileStatus } from './file-status'

/** What happened to a file, in one letter. */
export function StatusLetter({ status: { letter, color, label } }: { status: FileStatus }) {
  const { t } = useI18n()
  return (
    <span role="img" aria-label={t(label)} title={t(label)} className={`w-3 shrink-0 text-center font-mono text-meta ${color}`}>
      {letter}
    </span>
  )
}
