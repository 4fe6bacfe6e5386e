/*
 * Lists the servers that the window can work with and moves it to the one that is pressed.
 * `Switcher` holds the choice that is being waited for, its SSH step and the last problem; each
 * row works out its own state from the probe cache or the SSH statuses, and reports back through
 * `onChoose` and `onProblem`. A choice goes through `switchToServer`, whose answer ends the wait,
 * shows a failure or, when cancelled, changes nothing. In the desktop application a row can also
 * open its server in a new window or make it the default.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { chooseDefaultHost, type DesktopHost } from '../../runtime/hosts/desktop-hosts'
import { hostDisplayLabel } from '../../runtime/hosts/host-addresses'
import { hasHostKeeper } from '../../runtime/hosts/host-keeper'
import { isUsableStatus, probeHostRoute } from '../../runtime/hosts/probes'
import { isDesktopShell } from '../../runtime/platform'
import { explainFailure } from '../../sessions/describe-failure'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Spinner } from '../../ui/spinner'
import { openSshInstance } from '../ssh/ssh-connections'
import type { SshConnectionStatus } from '../ssh/ssh-instance'
import { useProbeCache } from './probe-cache'
import { describeProbe, describeSsh } from './server-status'
import { StatusDot } from './status-dot'
import { cancelSwitch, type SwitchAnswer, switchToServer } from './switch-server'
import { type Servers, useServers } from './use-servers'

type ServerSwitcherProps = {
  title?: string
  /** Leaves out the window's own server. */
  isForOthers?: boolean
  /** The window works with the chosen server now. */
  onSwitched?: () => void
  /** Opens the settings where servers are added. Left out: they can't be reached from here. */
  onAdd?: () => void
}

/** The servers that a window can work with. Whoever closes it calls off what it still waits for. */
export function ServerSwitcher(props: ServerSwitcherProps) {
  // The check stands outside `Switcher` so that the hooks in there don't run where there is no
  // keeper of hosts.
  return hasHostKeeper() && <Switcher {...props} />
}

function Switcher({ title, isForOthers = false, onSwitched, onAdd }: ServerSwitcherProps) {
  const { t } = useI18n()
  const servers = useServers()
  const isProbing = useProbeCache((state) => state.isProbing)
  // The server that was chosen and hasn't answered yet. Only its own row is disabled, so another
  // one can be chosen meanwhile.
  const [awaited, setAwaited] = useState<DesktopHost | null>(null)
  const [step, setStep] = useState<SshConnectionStatus | undefined>()
  const [problem, setProblem] = useState<string | null>(null)
  useEffect(() => cancelSwitch, [])

  // Clears what the last choice left before it waits, so that an old step or failure doesn't stand
  // beside the new server.
  const choose = async (host: DesktopHost) => {
    setAwaited(host)
    setStep(undefined)
    setProblem(null)
    const answer = await switchToServer(host, { isSsh: servers.sshIds.has(host.id), onSshStatus: setStep })
    // After `cancel` the wait is cleared already, and after a later choice `awaited` holds that
    // one: clearing it here would hide a switch that still runs.
    if (answer.kind === 'cancelled') return
    setAwaited(null)
    if (answer.kind === 'switched') onSwitched?.()
    else setProblem(describeFailure(answer, hostDisplayLabel(host.label)))
  }
  // An SSH failure brings its own reason. The others bring a probe result, of which only the
  // relay's limit has a text of its own; all else is told as unreachable.
  const describeFailure = (answer: Exclude<SwitchAnswer, { kind: 'switched' | 'cancelled' }>, host: string) => {
    if (answer.kind === 'ssh-failed') return `${t('desktopHostSwitcher.toast.sshFailedToConnect', { host })} ${answer.reason}`
    return t(`desktopHostSwitcher.toast.${answer.result.status === 'relay-limit' ? 'relayLimit' : 'instanceUnreachable'}`, { host })
  }
  // `choose` leaves the state alone after a cancelled switch, so the wait has to be cleared here.
  const cancel = () => {
    cancelSwitch()
    setAwaited(null)
  }
  const offered = isForOthers ? servers.servers.filter(({ id }) => id !== servers.current?.id) : servers.servers
  // Before the servers are known, an empty list still draws the heading and the refresh button.
  // With `isForOthers` nothing is drawn until there is another server.
  if ((servers.isKnown || isForOthers) && offered.length === 0) return null
  return (
    <div className="flex flex-col gap-1">
      <header className="flex items-center justify-between ps-2">
        <h2 className="text-meta font-medium text-muted-foreground">{title ?? t('desktopHostSwitcher.title')}</h2>
        <IconButton
          icon="refresh"
          label={t('desktopHostSwitcher.actions.refresh')}
          iconClassName={isProbing ? 'animate-spin' : undefined}
          aria-disabled={isProbing}
          onClick={() => void servers.probe()}
        />
      </header>
      <ul className="flex flex-col">
        {offered.map((host) => (
          <ServerRow
            key={host.id}
            host={host}
            servers={servers}
            isAwaited={host.id === awaited?.id}
            onChoose={() => void choose(host)}
            onProblem={setProblem}
          />
        ))}
      </ul>
      {awaited && (
        <div role="status" className="flex items-center gap-2 rounded-md bg-muted px-2 py-1.5 text-ui">
          <Spinner className="size-3.5 shrink-0" />
          <span className="min-w-0 grow truncate">
            {t('desktopHostSwitcher.ssh.connectingTo', { host: hostDisplayLabel(awaited.label) })}
            {step && ` · ${describeSsh(t, step).text}`}
          </span>
          <Button variant="ghost" size="xs" onClick={cancel}>
            {t('settings.common.actions.cancel')}
          </Button>
        </div>
      )}
      {(problem ?? servers.failure) && (
        <p role="alert" className="px-2 py-1 text-ui text-error wrap-anywhere">
          {problem ?? servers.failure}
        </p>
      )}
      {onAdd && (
        <Button variant="ghost" size="sm" className="justify-start px-2" onClick={onAdd}>
          {t('desktopHostSwitcher.actions.addInstance')}
        </Button>
      )}
    </div>
  )
}

type ServerRowProps = {
  host: DesktopHost
  servers: Servers
  isAwaited: boolean
  onChoose: () => void
  /**
   * Shown below the whole list, ahead of `servers.failure`.
   */
  onProblem: (problem: string) => void
}

/**
 * One server with its state. Pressing it asks the parent to switch; the buttons beside it act by
 * themselves and send only failures up.
 */
function ServerRow({ host, servers, isAwaited, onChoose, onProblem }: ServerRowProps) {
  const { t } = useI18n()
  const { id } = host
  // Selects this server's entry alone. `recordProbe` keeps the other entries as they are, so an
  // answer from another server gives this selector the same value.
  const probe = useProbeCache(({ byHostId }) => byHostId[id])
  const isSsh = servers.sshIds.has(id)
  const isStopped = id === 'local' && servers.isLocalStopped
  // A stopped local server comes first, then SSH, then the probe. A server without a probe, or an
  // SSH one without a status, comes out neutral. That leaves the button for the default usable,
  // while a new window for an SSH server needs `success`.
  const { tone, text } = isStopped
    ? { tone: 'neutral' as const, text: t('desktopHostSwitcher.status.stopped') }
    : isSsh
      ? describeSsh(
          t,
          servers.statuses.find((status) => status.id === id),
        )
      : describeProbe(t, probe)
  const isCurrent = servers.current?.id === id
  const isDefault = servers.defaultId === id
  const label = id === 'local' ? t('desktopHostSwitcher.instance.local') : hostDisplayLabel(host.label)
  // Example: two entries named "Office" both show their address after the state, so that they can
  // be told apart. The local server goes without, as its label here is a fixed one.
  const isAmbiguous = id !== 'local' && servers.servers.some((other) => other.id !== id && hostDisplayLabel(other.label) === label)
  const tell = (error: unknown) => onProblem(explainFailure(error))
  // Opens the server in a window of its own, in one of three ways: through its SSH instance, by
  // address for the local server, by id for a saved one. The last two are probed before.
  const openWindow = async () => {
    // The port that leads there may be another one by now: the shell knows it.
    if (isSsh) return void (await openSshInstance(id).catch(tell))
    // The new window shows its token at once, so it must be clear who answers.
    const found = await probeHostRoute(host)
    // The fresh answer decides, not the one that the dot shows, which may be older.
    if (!isUsableStatus(found.status)) return onProblem(`${label}: ${describeProbe(t, found).text}`)
    // By its id the new window knows the server as this one does, and finds what was typed here.
    const opening =
      id === 'local'
        ? invokeDesktopCommand('desktop_open_url_window', { url: host.url })
        : invokeDesktopCommand('desktop_open_host_window', { hostId: id })
    // The click doesn't wait for this, so a command that fails must end here as a message.
    await opening.catch(tell)
  }
  return (
    <li className="group flex items-center rounded-md hover:bg-hover has-[[aria-current]]:bg-selection">
      <button
        type="button"
        className="flex min-w-0 grow items-center gap-2.5 rounded-md px-2 py-1.5 text-start disabled:opacity-60 pointer-coarse:min-h-touch"
        aria-current={isCurrent || undefined}
        aria-label={t('desktopHostSwitcher.actions.switchToAria', { instance: label })}
        disabled={isAwaited}
        onClick={onChoose}
      >
        <StatusDot tone={tone} />
        <span className="flex min-w-0 flex-col">
          <span className="flex items-center gap-1.5 text-ui font-medium">
            <bdi className="truncate">{label}</bdi>
            {isSsh && <StatusBadge>SSH</StatusBadge>}
          </span>
          <span className="truncate text-meta text-muted-foreground">
            {text}
            {isAmbiguous && (
              <>
                {' '}
                · <bdi dir="ltr">{hostDisplayLabel(host.url)}</bdi>
              </>
            )}
          </span>
        </span>
      </button>
      {/* A phone begins with the server that it used last, and has one window. */}
      {isDesktopShell() && !isStopped && (
        <>
          <IconButton
            icon={isDefault ? 'star-fill' : 'star'}
            label={t(`desktopHostSwitcher.actions.${isDefault ? 'defaultInstanceAria' : 'setAsDefaultAria'}`)}
            tooltip={t(isDefault ? 'desktopHostSwitcher.header.default' : 'desktopHostSwitcher.actions.setAsDefault')}
            aria-pressed={isDefault}
            disabled={!isDefault && tone === 'error'}
            onClick={() => void (isDefault || chooseDefaultHost(id).then(servers.reload, tell))}
          />
          <IconButton
            icon="window"
            label={t('desktopHostSwitcher.actions.openInNewWindowAria')}
            tooltip={t(tone === 'error' ? 'desktopHostSwitcher.state.instanceUnreachable' : 'desktopHostSwitcher.actions.openInNewWindow')}
            disabled={tone === 'error' || (isSsh && tone !== 'success')}
            onClick={() => void openWindow()}
          />
        </>
      )}
    </li>
  )
}
