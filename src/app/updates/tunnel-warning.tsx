/*
 * Warns when the tunnel is the user's own way to the server and its address is reported as not
 * kept. The status is read once on mount; until it arrives, or if reading fails, nothing is shown.
 */
import { useEffect, useState } from 'react'
import { isOwnWay, readTunnelStatus } from '../../access/tunnel/tunnel-api'
import { useI18n } from '../../i18n/i18n-provider'

/** For those who would lose their way to the server with its restart. */
export function TunnelWarning() {
  const { t } = useI18n()
  const [endsHere, setEndsHere] = useState(false)
  useEffect(
    () =>
      void readTunnelStatus().then(
        (status) => setEndsHere(isOwnWay(status) && status.keepsAddress === false),
        () => {},
      ),
    [],
  )
  return (
    endsHere && (
      <p role="alert" className="rounded-lg border border-warning-border bg-warning-background px-3 py-2">
        {t('updateDialog.tunnelEnds')}
      </p>
    )
  )
}
