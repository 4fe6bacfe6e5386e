/*
 * A button that starts one space and shows a spinner while an action on that space is under way.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Spinner } from '../../ui/spinner'
import { runSpaceAction } from '../state/space-actions'
import { useSpacesStore } from '../state/spaces-store'

export function StartButton({ spaceId }: { spaceId: string }) {
  const { t } = useI18n()
  // An entry whose failure is null is still running. Without an entry this compares undefined, and
  // after a failure the reason, so in both cases the button can be pressed.
  const isBusy = useSpacesStore((state) => state.actions.get(spaceId)?.failure === null)
  return (
    <Button type="button" variant="outline" size="xs" disabled={isBusy} onClick={() => void runSpaceAction(spaceId, 'start')}>
      {isBusy && <Spinner />}
      {t(isBusy ? 'spaces.busy.start' : 'spaces.actions.start')}
    </Button>
  )
}
