import { useEffect, useEffectEvent, useMemo, useRef, useState } from 'react'
import { extensionFilesPath, extensionHostPath, type Guest, isGuestActive, reachedOriginsQuery } from '../../contract/extensions'
import { useI18n } from '../../i18n/i18n-provider'
import { pause } from '../../lib/pause'
import { getRuntimeKey } from '../../runtime/endpoint'
import { canElementsLoad } from '../../runtime/loadable-address'
import { getRuntimeUrls } from '../../runtime/urls'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { useSessionStatus } from '../../sync/sync-hooks'
import { loadPackageFile } from '../embedding/load-package-file'
import { askConnection } from '../state/connections-store'
import { findGuest, useGuestsStore } from '../state/guests-store'
import { answerRequest, type AskingFrame } from './answer-request'
import { type FrameFault, type FrameLink, linkFrame, type PageSource } from './frame-link'
import { contextParts, entryFor, type ExtensionItem, type FrameContext, type FrameNote, type FrameSurface } from './frame-messages'
import { hasFrozen, noteStart, noteStarted } from './frozen-starts'
import { useFrameContext } from './use-frame-context'

/** Work that the application itself asks a page to do: a command, an action, or showing a file. */
export type FrameTask = {
  /** The page is loaded, or has said hello; also after it has loaded anew. Before its hello it may not listen yet. */
  connect(post: FrameLink['post'], hasSaidHello: boolean): void
  disconnect(): void
  /** Takes from the page what would go with it. */
  settle?(): Promise<unknown>
  hear(note: FrameNote): void
  /** What it does meanwhile, the user has asked for. */
  isRunning(): boolean
}

export type ExtensionFrameProps = {
  guestId: string
  surface: FrameSurface
  directory: string | null
  sessionId: string | null
  item?: ExtensionItem | FrameContext['item']
  fileEditorId?: string
  /** For a popover: the page that has opened it, and what that hands over. */
  entry?: string
  popover?: FrameContext['popover']
  /** The keyboard goes to the page once that is there. */
  takesFocus?: boolean
  task?: FrameTask
  /** The page can't be shown, or was stopped. */
  onFailure?(): void
} & Pick<AskingFrame, 'composer' | 'onDismiss' | 'onAttach' | 'onResize' | 'onStatusControls'>

/** In milliseconds: the process that hung is gone by then. */
const pauseAfterHanging = 1_500
/** A page that is replaced has so long to hand over its text. */
const longestFarewell = 1_000

/** Others are too small for a notice, and soon closed. */
const surfacesWithRoom: readonly FrameSurface[] = ['panel', 'page', 'dialog', 'file']

/** A page of an extension, for as long as the extension may run and behaves. */
export function ExtensionFrame(props: ExtensionFrameProps) {
  const { t } = useI18n()
  const guest = useGuestsStore(({ guests }) => guests.find(({ id }) => id === props.guestId))
  const status = useGuestsStore((state) => state.status)
  const [renewals, setRenewals] = useState(0)
  const [fault, setFault] = useState<FrameFault | 'froze' | null>(() => (hasFrozen(props.guestId) ? 'froze' : null))
  const entry = guest && (props.surface === 'popover' ? props.entry : entryFor(guest, props.surface, props.fileEditorId))
  const canShow = Boolean(entry) && guest !== undefined && isGuestActive(guest) && fault === null
  const { onFailure } = props
  const isDragged = fault === 'dragged'
  useEffect(() => {
    const timer = isDragged ? setTimeout(() => setFault(null), pauseAfterHanging) : undefined
    return () => clearTimeout(timer)
  }, [isDragged])
  useEffect(() => {
    if (!canShow) onFailure?.()
  }, [canShow, onFailure])
  if (!guest || !entry || !isGuestActive(guest)) {
    if (status === 'idle') return <Placeholder isBusy />
    return <Placeholder icon="puzzle" title={t('contextPanel.plugin.unavailable')} />
  }
  if (fault === 'dragged') return <Placeholder isBusy />
  if (fault) {
    const restart = () => {
      noteStarted(guest.id)
      setFault(null)
    }
    return (
      <Placeholder
        isFailure
        title={t(`contextPanel.plugin.fault.${fault}`, { name: guest.name })}
        action={
          <Button variant="outline" size="sm" onClick={restart}>
            {t('contextPanel.plugin.restart')}
          </Button>
        }
      />
    )
  }
  // From another source it is another extension.
  const key = [getRuntimeKey(), guest.storageId, renewals].join()
  return <RunningFrame key={key} {...props} guest={guest} entry={entry} onFault={setFault} onRenew={() => setRenewals(renewals + 1)} />
}

type RunningFrameProps = ExtensionFrameProps & {
  guest: Guest
  entry: string
  onFault(fault: FrameFault): void
  /** The extension's new version shall take its place. */
  onRenew(): void
}

/** With other files or rights it is another page. What else changes of it, such as a newer version at its source, is no reason to load it anew. */
function versionOf({ filesKey, askKey, granted }: Guest): string {
  return [filesKey, askKey, ...granted].join()
}

function RunningFrame({ guest: current, entry: currentEntry, onFault, onRenew, task, takesFocus = false, ...props }: RunningFrameProps) {
  const { t } = useI18n()
  const [{ guest, entry }] = useState({ guest: current, entry: currentEntry })
  const { guestId, surface, directory, sessionId, item = null, popover } = props
  const [isLoadedByUs] = useState(() => !canElementsLoad())
  const origins = useMemo(() => (guest.granted.includes('origins') ? guest.ask.origins : []), [guest])
  const element = useRef<HTMLIFrameElement>(null)
  const link = useRef<FrameLink | null>(null)
  const [hellos, setHellos] = useState(0)
  const hasSaidHello = useRef(false)
  const context = useFrameContext({ guestId, surface, directory, sessionId, item, popover })
  const hasIntegration = guest.integration !== undefined

  useEffect(() => {
    if (hasIntegration) askConnection(guestId).catch(() => {})
  }, [guestId, hasIntegration])

  // The page hears of every change, and all of it again when it asks.
  useEffect(() => {
    if (hellos === 0) return
    link.current?.post({ type: 'ready', payload: context })
    for (const part of contextParts) link.current?.post({ type: part, payload: { [part]: context[part] } } as never)
  }, [hellos, context])
  const status = useSessionStatus(sessionId, directory)?.type
  const phase = status === 'busy' ? 'running' : status === 'retry' ? 'retrying' : 'idle'
  useEffect(() => {
    if (hellos > 0 && sessionId !== null) link.current?.post({ type: 'session-lifecycle', payload: { sessionId, phase } })
  }, [hellos, sessionId, phase])
  useEffect(() => {
    if (!link.current || !task || hellos === 0) return undefined
    task.connect(link.current.post, hasSaidHello.current)
    return () => task.disconnect()
  }, [hellos, task])

  // A page that somebody has worked in goes on as it is until they want the new one. What runs in the background ends by itself.
  const isOutdated = versionOf(current) !== versionOf(guest) && surface !== 'background'
  const [isKept, setKept] = useState(false)
  const renew = useEffectEvent(onRenew)
  useEffect(() => {
    if (!isOutdated) return undefined
    let isWanted = true
    void link.current?.wasEntered().then((wasEntered) => isWanted && (wasEntered ? setKept(true) : renew()))
    return () => {
      isWanted = false
    }
  }, [isOutdated])

  const readHandlers = useEffectEvent(() => props)
  const isTaskRunning = useEffectEvent(() => task?.isRunning() ?? false)
  const hearNote = useEffectEvent((note: FrameNote) => task?.hear(note))
  const fail = useEffectEvent((fault: FrameFault) => onFault(fault))

  useEffect(() => {
    const subscriptions: AskingFrame['subscriptions'] = new Map()
    const endSubscriptions = () => {
      for (const end of subscriptions.values()) end()
      subscriptions.clear()
    }
    const runtimeKey = getRuntimeKey()
    let isOver = false
    const isCurrent = () => {
      const now = findGuest(guestId)
      return !isOver && getRuntimeKey() === runtimeKey && now?.storageId === guest.storageId && isGuestActive(now)
    }
    const greet = () => setHellos((count) => count + 1)
    const findPage = async (path: string): Promise<PageSource> => {
      if (isLoadedByUs) return { text: await buildPage(guest, path, origins) }
      const files = new URL(getRuntimeUrls().api(`${extensionFilesPath}${guest.filesKey}/`), location.href).href
      return { files, address: files + path }
    }
    const failToLoad = (error: unknown) => {
      console.warn(`[guests] A page of "${guestId}" could not be loaded.`, error)
      if (!isOver) fail('unloaded')
    }
    const source = findPage(entry.split('/').map(encodeURIComponent).join('/'))
    source.catch(failToLoad)
    const own = linkFrame(element.current!, {
      title: guest.name,
      source,
      onStart: () => noteStart(guestId),
      // The page's scripts may have subscribed long before its last picture came.
      onLoad() {
        greet()
        if (takesFocus) own.focus()
      },
      onAlive: () => noteStarted(guestId),
      onRequest(request, isByUser) {
        const frame = {
          ...readHandlers(),
          entry,
          filesKey: guest.filesKey,
          element: element.current!,
          isLoadedByUs,
          subscriptions,
          post: own.post,
          isCurrent,
        }
        void answerRequest(request, isByUser || isTaskRunning(), frame)
      },
      onNote(note) {
        if (note.type === 'hello') {
          hasSaidHello.current = true
          endSubscriptions()
          greet()
        } else if (note.type !== 'package-page') hearNote(note)
        else if (isLoadedByUs)
          findPage(note.payload.path)
            .then((page) => own.show(page))
            .catch(failToLoad)
      },
      onFault: (fault) => fail(fault),
    })
    link.current = own
    return () => {
      isOver = true
      own.stop()
      endSubscriptions()
    }
  }, [guestId, guest, entry, isLoadedByUs, origins, takesFocus])

  const renewByUser = async () => {
    await Promise.race([task?.settle?.(), pause(longestFarewell)])
    onRenew()
  }
  return (
    <div className="flex size-full flex-col">
      {isKept && surfacesWithRoom.includes(surface) && (
        <PanelNotice
          role="status"
          actions={
            <Button variant="outline" size="xs" onClick={() => void renewByUser()}>
              {t('contextPanel.plugin.reload')}
            </Button>
          }
        >
          {t(surface === 'file' ? 'contextPanel.plugin.updatedEditor' : 'contextPanel.plugin.updated', { name: guest.name })}
        </PanelNotice>
      )}
      <iframe
        ref={element}
        title={guest.name}
        src={isLoadedByUs ? `${extensionHostPath}?${new URLSearchParams({ [reachedOriginsQuery]: origins.join(' ') })}` : extensionHostPath}
        sandbox="allow-scripts"
        className="block min-h-0 w-full grow border-0"
        style={{ colorScheme: context.theme.mode }}
      />
    </div>
  )
}

async function buildPage({ filesKey }: Guest, path: string, origins: readonly string[]): Promise<string> {
  const { buildExtensionDocument } = await import('../embedding/embed-page')
  return buildExtensionDocument(path, (file) => loadPackageFile(filesKey, file), origins)
}
