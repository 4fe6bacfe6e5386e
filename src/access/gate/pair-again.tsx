import { type FormEvent, useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { getRuntimeKey, renewClientToken } from '../../runtime/endpoint'
import { hostRuntimeKey } from '../../runtime/hosts/host-addresses'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { saveServerByLink } from '../servers/add-server'
import { switchToServer } from '../servers/switch-server'

/** For a device that no password lets in again, only a new link: the server has none, or is reached through a tunnel. */
export function PairAgain() {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  const isMounted = useRef(true)
  useEffect(() => {
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])
  const [problem, setProblem] = useState<string | null>(null)

  const enter = async (link: string): Promise<string | null> => {
    const answer = await saveServerByLink(link, () => isMounted.current)
    if (answer.kind === 'cancelled') return null
    if (answer.kind === 'problem') return t(...answer.text)
    if (answer.kind === 'unusable') return t('settings.remoteInstances.direct.error.unreachable')
    const { host } = answer
    if (getRuntimeKey() === hostRuntimeKey(host.id) && host.clientToken) {
      renewClientToken(host.clientToken)
      SessionAuthState.getState().markAuthenticated()
      return null
    }
    // The link leads to another server.
    const { kind } = await switchToServer(host, { isSsh: false, onSshStatus() {} })
    return kind === 'unusable' ? t('desktopHostSwitcher.toast.instanceUnreachable', { host: host.label }) : null
  }
  const submit = async (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    const link = String(new FormData(event.currentTarget).get('link')).trim()
    if (isBusy || !link) return
    setBusy(true)
    setProblem(await enter(link).catch(() => t('settings.remoteInstances.direct.error.notSaved')))
    setBusy(false)
  }
  return (
    <form className="flex flex-col gap-3" onSubmit={submit}>
      <Input
        name="link"
        dir="ltr"
        autoFocus
        autoComplete="off"
        readOnly={isBusy}
        aria-label={t('sessionAuth.removed.link')}
        placeholder={t('sessionAuth.removed.link')}
        onChange={() => setProblem(null)}
      />
      {problem && <p role="alert" className="text-ui text-error wrap-anywhere">{problem}</p>}
      <Button type="submit" className="w-full" disabled={isBusy}>{t('sessionAuth.removed.connect')}</Button>
    </form>
  )
}
