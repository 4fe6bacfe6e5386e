/*
 * Draws the button that names the current server and the popover for switching to another.
 * `useInstance` finds out which server that is, and its `isLocal` and `runtimeKey` decide whether
 * `useServerUpdate` looks for newer versions. What that finds colours the icon, extends the
 * tooltip and fills the `RemoteUpdate` row, from which the update dialog opens. The runtime key
 * ties these parts together: a change of it restarts the look and hides an offer made for the
 * server before.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { ServerSwitcher } from '../../access/servers/server-switcher'
import type { UpdateCheckResult } from '../../contract/updates'
import { useI18n } from '../../i18n/i18n-provider'
import { isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { getApiBaseUrl, getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { readDesktopHosts } from '../../runtime/hosts/desktop-hosts'
import { hostDisplayLabel } from '../../runtime/hosts/host-addresses'
import { initialLocalOrigin, resolveCurrentInstance, withLocalInstance } from '../../runtime/hosts/instances'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'
import { NameIfRoom } from '../../ui/text/name-if-room'
import { UpdateDialog } from '../updates/update-dialog'
import { followServerUpdates, type ServerUpdate, unknownUpdate } from './follow-server-updates'
import { openServers } from './open-servers'
import { RemoteUpdate } from './remote-update'

/** With which server the window works, and the way to another one. */
export function ServicesMenu() {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const { label, isLocal, runtimeKey } = useInstance(isOpen)
  // Null stands for a local server, and then no timer is started at all.
  const update = useServerUpdate(isLocal ? null : runtimeKey)
  // The offer remembers the key it was made for. The dialog is drawn only while that equals the
  // current key, so an offer for server A isn't shown once the window works with B.
  const [offer, setOffer] = useState<{ runtimeKey: string; info: UpdateCheckResult | null } | null>(null)
  const shortcut = useUIStore((state) => formatShortcutBinding(getShortcutBinding('toggle_services_menu', state.shortcutOverrides)))
  const current = isLocal ? t('header.services.local') : label
  const name = t('header.services.openWithCurrent', { current })
  // Either the text of the offer or a falsy value, so it also serves as the condition for the
  // icon's colour and drops out of the tooltip through `filter(Boolean)`.
  const newVersion = update.info?.available && t('header.services.remoteUpdate.actions.open', { version: update.info.version ?? '' })
  const toggle = useCallback(() => {
    // Reading the store at the moment of the press lets the callback do without dependencies and
    // keep its identity between renders.
    const { isSidebarOpen, setSidebarOpen } = useUIStore.getState()
    if (!isSidebarOpen) setSidebarOpen(true)
    setOpen((wasOpen) => !wasOpen)
  }, [])
  useShortcutActions({ toggle_services_menu: toggle })
  const add = () => {
    setOpen(false)
    openServers()
  }
  const openUpdate = () => {
    setOpen(false)
    // Keeps a copy of what was found, because `update` goes on changing with later looks while the
    // dialog is open.
    setOffer({ runtimeKey, info: update.info })
  }
  return (
    <>
      <Popover open={isOpen} onOpenChange={setOpen}>
        <PopoverTrigger asChild>
          <Button
            variant="ghost"
            size="sm"
            className="ms-auto max-w-36 min-w-0 shrink gap-1 px-1.5"
            aria-label={name}
            title={[name, shortcut, newVersion].filter(Boolean).join(' · ')}
          >
            <Icon name="server" className={mergeClassNames('shrink-0', newVersion && 'text-info')} />
            <NameIfRoom>{current}</NameIfRoom>
          </Button>
        </PopoverTrigger>
        <PopoverContent
          side="top"
          align="end"
          aria-label={t('desktopHostSwitcher.title')}
          className="w-[min(22rem,calc(100vw-2rem))] p-1.5"
        >
          {!isLocal && <RemoteUpdate update={update} onOpen={openUpdate} />}
          <ServerSwitcher onSwitched={() => setOpen(false)} onAdd={add} />
        </PopoverContent>
      </Popover>
      {offer?.runtimeKey === runtimeKey && <UpdateDialog open onOpenChange={() => setOffer(null)} info={offer.info} runtimeType="web" />}
    </>
  )
}

/** `runtimeKey`: of a server elsewhere. */
function useServerUpdate(runtimeKey: string | null): ServerUpdate {
  const [update, setUpdate] = useState(unknownUpdate)
  useEffect(() => {
    if (runtimeKey === null) return undefined
    const stop = followServerUpdates(setUpdate)
    return () => {
      // The order matters: after `stop` no late answer is told, so nothing can overwrite the
      // reset. Without the reset, the version found on one server would still show for the next.
      stop()
      setUpdate(unknownUpdate)
    }
  }, [runtimeKey])
  return update
}

/**
 * `label` may be empty for a local server, for which the menu has a translated word of its own.
 */
type Instance = { label: string; isLocal: boolean; runtimeKey: string }

/** Only the newest look counts: two quick changes may answer in any order. */
function useInstance(isOpen: boolean): Instance {
  // The first render can't wait for the list of hosts, so it starts with what is known at once and
  // an empty label until the first look answers.
  const [instance, setInstance] = useState<Instance>(() => ({ label: '', isLocal: isDesktopLocalRuntime(), runtimeKey: getRuntimeKey() }))
  const newest = useRef(0)
  useEffect(() => {
    const look = async () => {
      // Each look takes the next number. If looks 1 and 2 are under way and 1 answers last, 1 no
      // longer equals `newest.current`, which is 2, and its answer is dropped.
      const own = (newest.current += 1)
      const runtimeKey = getRuntimeKey()
      const found = await findInstance()
      if (own === newest.current) setInstance({ ...found, runtimeKey })
    }
    // Runs on mount and again whenever the menu opens or closes, since `isOpen` is a dependency,
    // so a changed list of hosts is noticed without a change of endpoint.
    void look()
    const stop = onRuntimeEndpointChanged(() => void look())
    return () => {
      // Makes a look still under way outdated, so it can't set state after the unmount or compete
      // with the next effect's look.
      newest.current += 1
      stop()
    }
  }, [isOpen])
  return instance
}

/**
 * A local desktop runtime is answered without reading the hosts. If reading or resolving them
 * throws, the API address becomes the label and the server counts as one elsewhere.
 */
async function findInstance(): Promise<Omit<Instance, 'runtimeKey'>> {
  if (isDesktopLocalRuntime()) return { label: '', isLocal: true }
  try {
    const { hosts, localOrigin = initialLocalOrigin() } = await readDesktopHosts()
    const { id, label } = resolveCurrentInstance(withLocalInstance(hosts, localOrigin))
    // A label of nothing but spaces is trimmed to an empty one and becomes 'Instance'.
    return { label: hostDisplayLabel(label.trim() || 'Instance'), isLocal: id === 'local' }
  } catch {
    // Whatever the shell says, the agent works there.
    return { label: hostDisplayLabel(getApiBaseUrl()) || 'Instance', isLocal: false }
  }
}
