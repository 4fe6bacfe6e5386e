import { useEffect, useRef } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { refreshDeletedSpaces, useDeletedSpace } from '../../sessions/spaces/deleted-spaces'
import type { StripProps } from '../../shell/chat/session-strips'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { useSessionSync } from '../../sync/messages/use-session-sync'
import { runSpaceAction } from '../state/space-actions'
import { openSpaceDialog, useSpacesStore } from '../state/spaces-store'

/** Above the message that is written for a chat in a space: which one it is, and the way to what it does. */
export function SpaceStrip({ sessionId, directory }: StripProps) {
  const { t } = useI18n()
  const id = spaceIdOfDirectory(directory)
  const space = useSpacesStore((state) => (id ? state.journey?.get(id) : undefined))
  const isBusy = useSpacesStore((state) => id !== null && state.actions.get(id)?.failure === null)
  const isRunning = space?.state === 'running'
  useReadingAfterStart({ sessionId, directory }, space ? isRunning : null)
  const deleted = useDeletedSpace(directory)
  const isGone = useSpacesStore((state) => id !== null && state.journey !== null && !state.journey.has(id))
  useEffect(() => void (isGone && refreshDeletedSpaces()), [isGone])
  if (!space && deleted) {
    return (
      <p role="status" className="flex min-w-0 items-center gap-2 px-3 py-1 text-meta text-muted-foreground">
        <Icon name="box-3" className="size-3.5" />
        {t('spaces.strip.deleted', { name: deleted.name })}
      </p>
    )
  }
  if (!space) return null
  const { name, state } = space
  return (
    <div className="flex min-w-0 items-center gap-2 px-3 py-1 text-meta text-muted-foreground">
      {isBusy ? <Spinner className="size-3.5" /> : <Icon name="box-3" className={isRunning ? 'size-3.5' : 'size-3.5 text-warning'} />}
      <span className="min-w-0 grow truncate">{t(isRunning ? 'spaces.strip.running' : 'spaces.strip.stopped', { name })}</span>
      {isRunning && <LinkButton onClick={() => openSpaceDialog('access', space.id)}>{t('spaces.actions.access')}</LinkButton>}
      {isRunning && <LinkButton onClick={() => openSpaceDialog('apply', space.id)}>{t('spaces.actions.apply')}</LinkButton>}
      {state === 'exited' && !isBusy && <LinkButton onClick={() => void runSpaceAction(space.id, 'start')}>{t('spaces.actions.start')}</LinkButton>}
    </div>
  )
}

/** What could not be read while the space stood still is read as soon as it runs. */
function useReadingAfterStart({ sessionId, directory }: StripProps, isRunning: boolean | null): void {
  const { ensureSessionRenderable } = useSessionSync()
  const wasStopped = useRef(false)
  useEffect(() => {
    if (isRunning && wasStopped.current && directory) {
      getChildStoreRegistry()?.requestBootstrap({ directory, priority: 'selected', reason: 'server-connected', force: true })
      void ensureSessionRenderable(sessionId, true, directory)
    }
    wasStopped.current = isRunning === false
  }, [isRunning, sessionId, directory, ensureSessionRenderable])
}
