import { useI18n } from '../../i18n/i18n-provider'
import { useHasLasted } from '../../ui/has-lasted'
import { Button } from '../../ui/button'
import { stopGitChange } from './stop-change'

/** In milliseconds. A hook that takes longer than this may hang. */
const usualTime = 2_000

/** Drawn while git changes the checkout. It comes only when that takes long. */
export function StopButton({ directory }: { directory: string }) {
  const { t } = useI18n()
  const isLong = useHasLasted(usualTime)
  return (
    isLong && (
      <Button size="sm" variant="ghost" onClick={() => void stopGitChange(directory)}>
        {t('gitView.commit.stop')}
      </Button>
    )
  )
}
