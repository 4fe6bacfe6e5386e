/*
 * Shows two settings rows for one place: the image that spaces are made from, and the disk space
 * that spaces take. A read fills them and is repeated while the server is fetching the image.
 * Fetching and removing the image share one function, which posts the action and then reads again,
 * so the rows follow what the server reports and not what was asked for.
 */
import { useCallback, useEffect, useState } from 'react'
import { type PlaceDisk, placeDisk } from '../../contract/spaces'
import { formatFileSize } from '../../i18n/file-size'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { callServer } from '../../runtime/call-server'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { useLastShown } from '../../ui/use-last-shown'
import { useRead } from '../../kit/use-read'

/** In milliseconds. */
const fetchingCheck = 2_000

/** The image that spaces are made from, and what spaces take of the disk. */
export function DiskRows({ placeId }: { placeId: string }) {
  const { t } = useI18n()
  const address = `/api/spaces/places/${placeId}`
  // The function stays the same between renders until the place changes, so useRead isn't handed a
  // new reader on each render.
  const read = useCallback((signal: AbortSignal) => callServer(`${address}/disk`, placeDisk, { signal }), [address])
  const { value, failure, again } = useRead(read)
  // One answer that is lost says nothing of the image that is being fetched.
  const disk = useLastShown(value)
  const [isBusy, setBusy] = useState(false)
  const [refusal, setRefusal] = useState<string | null>(null)
  const isFetching = disk?.imagePulling === true
  // Polls every two seconds while the image is being pulled. Once a reading says that the pull is
  // over, or the rows unmount, the cleanup stops the timer.
  useEffect(() => {
    if (!isFetching) return undefined
    const timer = setInterval(again, fetchingCheck)
    return () => clearInterval(timer)
  }, [isFetching, again])

  const run = async (action: 'image' | 'clean-up') => {
    setBusy(true)
    setRefusal(null)
    // Taken before the call, because the freed size is the difference to the answer: 900 MB before
    // and null after gives 900 MB, and 900 before with 200 after gives 700.
    const before = disk?.imageBytes ?? 0
    // Both outcomes are handled inside then, so a refused call doesn't throw and the new reading
    // and the release of the buttons below still happen.
    await callServer(`${address}/${action}`, placeDisk, { method: 'POST' }).then(
      ({ imageBytes }) =>
        action === 'clean-up' &&
        toast.success(t('settings.morvalen.spaces.image.freed', { size: formatFileSize(before - (imageBytes ?? 0)) })),
      (error: unknown) => setRefusal(explainFailure(error)),
    )
    again()
    setBusy(false)
  }
  const askToRemove = async () => {
    const isAgreed = await confirmQuestion.ask({
      title: t('settings.morvalen.spaces.image.removeTitle'),
      message: t('settings.morvalen.spaces.image.removeInfo', { size: formatFileSize(disk?.imageBytes ?? 0) }),
      action: t('settings.morvalen.spaces.image.remove'),
      decline: t('settings.morvalen.spaces.image.keep'),
    })
    if (isAgreed) await run('clean-up')
  }
  // A failure takes the place of the rows only while nothing has been read. Later the last known
  // values stay. In the image row, a refused action comes before the server's own image failure,
  // and that before the size.
  if (failure && !disk) return <SettingsCardRow label={t('settings.morvalen.spaces.disk.failed', { reason: failure })} />
  if (!disk)
    return (
      <SettingsCardRow label={t('settings.morvalen.spaces.disk.reading')}>
        <Spinner />
      </SettingsCardRow>
    )
  return (
    <>
      <SettingsCardRow
        label={t('settings.morvalen.spaces.image.label')}
        description={refusal ?? disk.imageFailure?.message ?? describeImage(disk, t)}
      >
        {isFetching && <Spinner />}
        {disk.imageBytes === null && !isFetching && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void run('image')}>
            {t('settings.morvalen.spaces.image.fetch')}
          </Button>
        )}
        {disk.freesImage && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void askToRemove()}>
            {t('settings.morvalen.spaces.image.remove')}
          </Button>
        )}
      </SettingsCardRow>
      <SettingsCardRow label={t('settings.morvalen.spaces.disk.label')} description={formatFileSize(disk.spacesBytes)} />
    </>
  )
}

/**
 * Null means that there is no image, so it is compared explicitly: a size of 0 would still be
 * formatted as a size.
 */
function describeImage({ imageBytes, imagePulling }: PlaceDisk, t: ReturnType<typeof useI18n>['t']): string {
  if (imageBytes !== null) return formatFileSize(imageBytes)
  return t(imagePulling ? 'settings.morvalen.spaces.image.fetching' : 'settings.morvalen.spaces.image.missing')
}
