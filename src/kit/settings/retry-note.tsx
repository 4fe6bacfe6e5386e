import { useI18n } from '../../i18n/i18n-provider'
import { LinkButton } from '../../ui/link-button'

/** Beside a control, or in its place: what it offers couldn't be loaded. */
export function RetryNote({ problem, onRetry }: { problem: string; onRetry: () => void }) {
  const { t } = useI18n()
  return (
    <p role="alert" className="text-meta text-error">
      {problem} <LinkButton onClick={onRetry}>{t('common.tryAgain')}</LinkButton>
    </p>
  )
}
