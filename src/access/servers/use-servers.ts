/*
 * Reads the saved servers and SSH machines, then keeps three things up to date: probes of the
 * servers reached directly, the phases of the SSH connections, and which server the window is on.
 * A new list changes `servers` and `sshIds`, which renews `probe` and so sets off another round.
 * SSH phases are polled only while there are SSH machines, and `reload` reads the lists anew on
 * request.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { type HostList, readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { initialLocalOrigin, isLocalServerStopped, resolveCurrentInstance, withLocalInstance } from '../../runtime/hosts/instances'
import { explainFailure } from '../../sessions/describe-failure'
import { listSshInstances, readSshStatuses } from '../ssh/ssh-connections'
import type { SshConnectionStatus, SshRemoteInstance } from '../ssh/ssh-instance'
import { probeHosts } from './probe-cache'

type Known = HostList & { ssh: readonly SshRemoteInstance[] }

const statusPeriod = 1_500

/** The servers that the desktop shell knows, its own first, and how they stand, for as long as somebody looks. */
export function useServers() {
  const [known, setKnown] = useState<Known | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const [statuses, setStatuses] = useState<readonly SshConnectionStatus[]>([])

  const reload = useCallback(async () => {
    try {
      // Without the SSH list the servers are still shown. If the host list fails, the error is
      // kept and the former list stays.
      const [list, ssh] = await Promise.all([readDesktopHosts(), listSshInstances().catch(() => [])])
      setKnown({ ...list, ssh })
      setFailure(null)
    } catch (error) {
      setFailure(explainFailure(error))
    }
  }, [])
  useEffect(() => queueMicrotask(reload), [reload])

  const hosts = known?.hosts
  const localOrigin = known?.localOrigin ?? initialLocalOrigin()
  const servers = useMemo(() => withLocalInstance(hosts ?? [], localOrigin), [hosts, localOrigin])
  const sshIds = useMemo(() => {
    // The shell may not say which machines it reaches like that. Their entries do.
    const forwarded = (known?.hosts ?? []).filter(({ sshForwarded }) => sshForwarded)
    return new Set([...(known?.ssh ?? []), ...forwarded].map(({ id }) => id))
  }, [known])
  const isLocalStopped = known !== null && isLocalServerStopped(known)
  // Leaves out what is reached over SSH, whose state comes from the polled statuses, and the local
  // server while it is stopped.
  const probe = useCallback(
    () => probeHosts(servers.filter(({ id }) => !sshIds.has(id) && !(isLocalStopped && id === 'local'))),
    [servers, sshIds, isLocalStopped],
  )
  useEffect(() => {
    // Before the first list has arrived there is nothing to probe but a guess.
    if (hosts) void probe()
  }, [hosts, probe])

  const hasSsh = sshIds.size > 0
  useEffect(() => {
    if (!hasSsh) return undefined
    const look = () => {
      // A hidden window asks nothing, and a failed read leaves the last statuses standing.
      if (document.visibilityState === 'visible') readSshStatuses().then(setStatuses, () => {})
    }
    const timer = setInterval(look, statusPeriod)
    // Without this the first statuses would come only after 1.5 seconds.
    look()
    return () => clearInterval(timer)
  }, [hasSsh])

  const [switches, setSwitches] = useState(0)
  // The number itself means nothing; raising it makes the memo below resolve the current server
  // again.
  useEffect(() => onRuntimeEndpointChanged(() => setSwitches((count) => count + 1)), [])
  // The window's server is no state of React's: each switch is a reason to look again.
  const current = useMemo(() => (switches >= 0 ? resolveCurrentInstance(servers) : null), [servers, switches])
  return {
    isKnown: known !== null,
    failure,
    servers,
    ssh: known?.ssh ?? [],
    /** Of all that are reached over SSH. */
    sshIds,
    statuses,
    current,
    reload,
    probe,
    isLocalStopped,
    defaultId: known?.defaultHostId ?? 'local',
  }
}

export type Servers = ReturnType<typeof useServers>
