/*
 * Shows a tab without a page: servers that can be opened, or a button that starts the project's
 * own. Announced and discovered servers are merged, put in a steady order and then filtered by the
 * hidden ports. A row hands its address to `onOpen` or adds its port to the hidden ones, which
 * changes the store and thereby renders the list again. While the search for a start command is
 * awaited, the list holds back, since the button would stand above it.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { previewUrlHost } from '../../../shell/context-panel/preview-urls'
import { Icon } from '../../../ui/icons/icon'
import { IconButton } from '../../../ui/icon-button'
import { LinkButton } from '../../../ui/link-button'
import { spaceIdOfDirectory } from '../../../contract/space-folders'
import { isApplicationAddress } from '../application-address'
import { isOwnMachineReachable } from '../reachable-address'
import { useAddressMark } from '../toolbar/use-address-mark'
import { PreviewButton, useFoundPreview } from './preview-button'
import { changeHiddenPorts, mergeServers, type ServerEntry, useAnnouncedAddresses, useDevServers, useHiddenPorts } from './dev-servers'
import { useServerPlace } from './use-server-place'

type NewTabPageProps = { directory: string; visible: boolean; onOpen(address: string): void }

/** A tab without a page offers what runs on the machine anyway. */
export function NewTabPage({ directory, visible, onOpen }: NewTabPageProps) {
  const { t } = useI18n()
  const announced = useAnnouncedAddresses(directory)
  const discovery = useDevServers(directory, visible)
  const hiddenPorts = useHiddenPorts()
  const isInSpace = spaceIdOfDirectory(directory) !== null
  const isReachable = isOwnMachineReachable(directory)
  // Null, while loading or after a failure, differs from an empty list, but `mergeServers` then
  // works with the announced servers alone. The application's own addresses are taken out of the
  // discovered ones only.
  const discovered = discovery.state === 'ready' ? discovery.servers.filter(({ url }) => !isApplicationAddress(url)) : null
  // Ordered before the hidden ones are left out, so a port that is shown again returns to its
  // former place.
  const servers = useSteadyOrder(mergeServers(announced, discovered))
  // Announcing outweighs hiding: a hidden 5173 appears as soon as a running command of the project
  // names it.
  const shown = servers.filter(({ port, isAnnounced }) => isAnnounced || !hiddenPorts.includes(port))
  // An announced port that is also in the hidden list is shown, and so isn't counted here.
  const hiddenCount = servers.length - shown.length
  // Starting is offered only while no running command has announced an address, and only where the
  // result could be opened from here.
  const canStart = announced.length === 0 && isReachable
  // An invisible tab doesn't begin to search the project for a command.
  const { found, isAwaited } = useFoundPreview(directory, visible && canStart)

  return (
    // It begins at a fixed height: what comes below must not move the rest.
    <div className="flex size-full min-h-0 flex-col items-center overflow-y-auto px-4 py-8 before:shrink before:basis-1/4">
      <div className="flex w-full max-w-sm flex-col items-center gap-1 text-center">
        <Icon name="global" className="mb-1 size-6 text-muted-foreground" />
        <h2 className="font-medium">{t('contextPanel.browser.empty')}</h2>
        <p className="text-balance text-muted-foreground">{t('contextPanel.browser.emptyHint')}</p>
        {canStart && found && <PreviewButton found={found} />}
        {/* The button above comes late, too, and would push them down. */}
        {shown.length > 0 && !(canStart && isAwaited) && (
          <section className="mt-5 w-full text-start">
            <h3 className="px-2 pb-1 text-meta text-muted-foreground">
              {t(announced.length > 0 ? 'contextPanel.browser.devServers.justStarted' : 'contextPanel.browser.devServers.title')}
            </h3>
            {!isReachable && (
              <p className="px-2 pb-2 text-meta text-muted-foreground">
                {t(isInSpace ? 'contextPanel.browser.devServers.spaceOnly' : 'contextPanel.browser.devServers.remoteOnly')}
              </p>
            )}
            <ul>
              {shown.map((server) => (
                <ServerRow key={server.port} directory={directory} server={server} isReachable={isReachable} onOpen={onOpen} />
              ))}
            </ul>
          </section>
        )}
        {hiddenCount > 0 && (
          <LinkButton isAlone className="mt-2 text-meta" onClick={() => changeHiddenPorts(() => [])}>
            {t('contextPanel.browser.devServers.showHidden', { count: hiddenCount })}
          </LinkButton>
        )}
        {servers.length === 0 && discovery.state === 'unavailable' && (
          <p className="mt-4 text-meta text-muted-foreground">
            {t(isInSpace ? 'contextPanel.browser.devServers.spaceUnavailable' : 'contextPanel.browser.devServers.unavailable')}
          </p>
        )}
      </div>
    </div>
  )
}

/** Those found later come behind the others, not where the pointer may be. The ones that the project has just started stand first. */
function useSteadyOrder(servers: readonly ServerEntry[]): ServerEntry[] {
  // Ports in the order in which they were first seen. None is removed, so a server that stops and
  // comes back gets its old place.
  const [order, setOrder] = useState<readonly number[]>([])
  const newcomers = servers.filter(({ port }) => !order.includes(port))
  // Setting state while rendering makes React render this component again before its children. The
  // second pass finds no newcomers, which ends it. If 5173 and 8080 are known and 3000 is found,
  // the order becomes 5173, 8080, 3000.
  if (newcomers.length > 0) setOrder([...order, ...newcomers.map(({ port }) => port)])
  // In the pass that has just met newcomers their index is still -1, but React discards that
  // result.
  return servers.toSorted(
    (one, other) => Number(other.isAnnounced) - Number(one.isAnnounced) || order.indexOf(one.port) - order.indexOf(other.port),
  )
}

type ServerRowProps = { directory: string; server: ServerEntry; isReachable: boolean; onOpen(address: string): void }

/**
 * A row that can't be reached is marked with `aria-disabled` and gets no click handler, so the
 * keyboard can still get to it and its label can be read. Only discovered servers can be hidden,
 * because announced ones are shown regardless of the hidden ports.
 */
function ServerRow({ directory, server: { url, port, folder, isAnnounced }, isReachable, onOpen }: ServerRowProps) {
  const { t } = useI18n()
  const space = useAddressMark(directory, url)
  // Asked for even if `space` is there already: hooks have to run in the same order at each
  // render. The mark of the address wins over the place.
  const place = useServerPlace(directory, folder)
  const mark = space ?? place
  return (
    <li className="group/server flex items-center gap-1">
      <button
        type="button"
        aria-disabled={!isReachable}
        className="flex h-8 min-w-0 flex-1 items-center gap-2 rounded-md px-2 text-start hover:bg-hover active:bg-active aria-disabled:pointer-events-none aria-disabled:opacity-50 pointer-coarse:h-touch"
        onClick={isReachable ? () => onOpen(url) : undefined}
      >
        <Icon name={mark?.icon ?? (isReachable ? 'global' : 'server')} className="size-4 shrink-0 text-muted-foreground" />
        {/* Whose it is may be long, and is cut first: the port tells one from the other. */}
        <span dir="ltr" className="truncate">
          {previewUrlHost(url)}
        </span>
        {mark && <bdi className="min-w-0 shrink-9999 truncate text-meta text-muted-foreground">{mark.label}</bdi>}
      </button>
      {!isAnnounced && (
        <IconButton
          icon="eye-off"
          label={t('contextPanel.browser.devServers.hide', { port })}
          className="opacity-0 group-hover/server:opacity-100 focus-visible:opacity-100 pointer-coarse:size-touch pointer-coarse:opacity-100"
          onClick={() => changeHiddenPorts((ports) => [...ports, port])}
        />
      )}
    </li>
  )
}
