import { useEffect, useState } from 'react'
import { ServerForm } from '../../../access/servers/server-form'
import { useI18n } from '../../../i18n/i18n-provider'
import { type DesktopHost, readDesktopHosts } from '../../../runtime/hosts/desktop-hosts'
import { hostDisplayLabel } from '../../../runtime/hosts/host-addresses'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { restartWith } from '../../../runtime/hosts/restart-with'

/** Begins with a saved server, or with one that is added here. `except`: the one that can't be used. */
export function OtherServer({ except, address }: { except?: string; address?: string }) {
  const { t } = useI18n()
  const [saved, setSaved] = useState<readonly DesktopHost[]>([])
  const [problem, setProblem] = useState(false)
  useEffect(() => void readDesktopHosts().then(({ hosts }) => setSaved(hosts.filter(({ id }) => id !== except)), () => {}), [except])
  const begin = async (id: string) => {
    setProblem(false)
    await restartWith(id).catch(() => setProblem(true))
  }
  return (
    <div className="flex flex-col gap-4">
      {saved.length > 0 && (
        <ul className="flex flex-col divide-y rounded-lg border bg-elevated">
          {saved.map(({ id, label }) => (
            <li key={id}>
              <Button variant="ghost" size="lg" className="w-full justify-start text-foreground pointer-coarse:h-touch" onClick={() => void begin(id)}>
                <Icon name="server" />
                <bdi className="truncate">{hostDisplayLabel(label)}</bdi>
              </Button>
            </li>
          ))}
        </ul>
      )}
      <ServerForm address={address} submitLabel={t('onboarding.remoteConnection.actions.connectAndRestart')} onSaved={({ id }) => begin(id)} />
      {problem && <p role="alert" className="text-ui text-error">{t('onboarding.restartFailed')}</p>}
    </div>
  )
}
