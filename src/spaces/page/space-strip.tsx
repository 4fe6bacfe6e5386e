/*
 * Draws the strip over the message box of a chat whose directory belongs to a space, with rows
 * below it for what the space lacks. The space is found through the id in the directory, and a
 * chat elsewhere gets no strip. The rows for keys, models and domains appear only while the space
 * runs. Buttons open a dialog, run an action or send an answer about a domain, and the strip then
 * follows the store. A hook also watches for the change from stopped to running, to load the chat
 * again.
 */
import { useEffect, useRef } from 'react'
import { z } from 'zod'
import { useConfigStore } from '../../config/config-store'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { StripButton, useStripAction } from '../../kit/panels/strip-parts'
import { StripRow } from '../../kit/panels/strip-row'
import { callServer } from '../../runtime/call-server'
import type { StripProps } from '../../shell/chat/session-strips'
import { mergeClassNames } from '../../ui/class-names'
import { Icon, type IconName } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { getChildStoreRegistry } from '../../sync/directories/child-store-registry'
import { useSessionSync } from '../../sync/messages/use-session-sync'
import { explainUnreachable } from '../state/explain-unreachable'
import { runSpaceAction } from '../state/space-actions'
import { describeLacking, hasNoModel, listLackingProviders, useProviderNames } from '../state/space-models'
import { openSpaceDialog, refreshSpaces, useSpacesStore } from '../state/spaces-store'

/**
 * Three states share the text for a stopped space, though only 'exited' gets the button to start
 * it. The annotation `as const` keeps the values literal, so that the translation keys made from
 * them can be checked.
 */
const stripTexts = {
  running: 'running',
  unreachable: 'unreachable',
  missing: 'missing',
  exited: 'stopped',
  failed: 'stopped',
  preparing: 'stopped',
} as const

/** Above the message that is written for a chat in a space: which one it is, and the way to what it does. */
export function SpaceStrip({ sessionId, directory }: StripProps) {
  const { t } = useI18n()
  const id = spaceIdOfDirectory(directory)
  const space = useSpacesStore((state) => (id ? state.journey?.get(id) : undefined))
  const isBusy = useSpacesStore((state) => id !== null && state.actions.get(id)?.failure === null)
  const isRunning = space?.state === 'running'
  // Null stands for a space that isn't known, which must not pass for a stopped one. Otherwise the
  // arrival of the list with a running space would look like a start and cause a needless reload.
  useReadingAfterStart({ sessionId, directory }, space ? isRunning : null)
  useProviderNames(space)
  // Without a directory there is nothing to look up, and that counts as having a model, so the row
  // about missing models stays away.
  const hasModel = useConfigStore((state) => !directory || !hasNoModel(directory, state))
  if (!space) return null
  const { name, state } = space
  const lacking = listLackingProviders(space)
  // The row about missing models gives way to those for lacking providers, which lead to the same
  // dialog but name the provider. The main text is cut to one line only while the space runs. In
  // other states it may wrap, so that a reason can be read in full.
  return (
    <>
      <StripRow icon={isBusy ? undefined : 'box-3'} className="@container text-meta">
        {isBusy && <Spinner className="size-3.5" />}
        <span className={mergeClassNames('min-w-0 grow', isRunning && 'truncate')}>
          {t(`spaces.strip.${stripTexts[state]}`, { name, reason: explainUnreachable(space) })}
        </span>
        {isRunning && <DialogButton kind="access" icon="key" spaceId={space.id} label={t('spaces.actions.access')} />}
        {isRunning && <DialogButton kind="apply" icon="git-merge" spaceId={space.id} label={t('spaces.actions.apply')} />}
        {state === 'exited' && !isBusy && (
          <StripButton onClick={() => void runSpaceAction(space.id, 'start')}>{t('spaces.actions.start')}</StripButton>
        )}
        {state === 'missing' && !isBusy && (
          <StripButton onClick={() => void runSpaceAction(space.id, 'remove')}>{t('spaces.actions.remove')}</StripButton>
        )}
      </StripRow>
      {isRunning &&
        lacking.map(({ provider, reason }) => (
          <StripRow key={provider} role="status" icon="key" className="text-meta text-warning">
            <span className="min-w-0 grow">{describeLacking(space, provider, reason)}</span>
            <StripButton variant="outline" onClick={() => openSpaceDialog('access', space.id, provider)}>
              {t('spaces.keys.give')}
            </StripButton>
          </StripRow>
        ))}
      {isRunning && !hasModel && lacking.length === 0 && (
        <StripRow role="status" icon="key" className="text-meta text-warning">
          <span className="min-w-0 grow">{t('spaces.models.none')}</span>
          <StripButton variant="outline" onClick={() => openSpaceDialog('access', space.id)}>
            {t('spaces.models.give')}
          </StripButton>
        </StripRow>
      )}
      {isRunning && space.wantedDomains.length > 0 && <WantedDomain spaceId={space.id} domains={space.wantedDomains} />}
    </>
  )
}

type DialogButtonProps = { kind: 'access' | 'apply'; icon: IconName; spaceId: string; label: string }

/** On a phone its icon has to do. */
function DialogButton({ kind, icon, spaceId, label }: DialogButtonProps) {
  // The switch between icon and words goes by the width of the strip, which is the container, and
  // not by that of the window. The label is given as `aria-label` too, so the button has a name in
  // either form.
  return (
    <StripButton aria-label={label} title={label} onClick={() => openSpaceDialog(kind, spaceId)}>
      <Icon name={icon} className="size-3.5 @lg:hidden" />
      <span className="@max-lg:hidden">{label}</span>
    </StripButton>
  )
}

/** In milliseconds. The next question takes the place of the one that was answered, also when that happened in another window. */
const timeToRead = 700

/** Asks about one domain after the other. What is neither allowed nor refused here can be found among the refused ones later. */
function WantedDomain({ spaceId, domains: [domain = '', ...more] }: { spaceId: string; domains: string[] }) {
  // Only the first domain is asked about, and the others are merely counted. The caller renders
  // this just for a list that isn't empty; the default satisfies the type.
  const { t } = useI18n()
  const [isBusy, run] = useStripAction((error) => toast.failure(t('spaces.wanted.failed'), error as Error))
  const shownAt = useRef(0)
  // Runs anew for each domain, so the waiting time starts over with each question. `void` keeps
  // the assigned number from being returned, as React expects an effect to return a cleanup
  // function or nothing.
  useEffect(() => void (shownAt.current = performance.now()), [domain])
  // A click 300 ms after a question appeared is ignored, one after 900 ms is sent. This way a
  // second click meant for the last domain doesn't answer for the next. The path decides the
  // answer: 'domains' allows, 'domains/decline' refuses.
  const answer = (path: string) =>
    performance.now() - shownAt.current > timeToRead &&
    run(async () => {
      await callServer(`/api/spaces/${spaceId}/${path}`, z.null(), { method: 'POST', body: { domain } })
      // The refreshed space brings the shorter list, and with it the next question. It is part of
      // the same run as the answer.
      await refreshSpaces()
    })
  return (
    <StripRow role="status" icon="lock" className="py-1 text-meta">
      <span className="min-w-0 grow wrap-anywhere">
        {t('spaces.wanted.text', { domain })} {more.length > 0 && t('spaces.wanted.more', { count: more.length })}
      </span>
      <StripButton disabled={isBusy} onClick={() => answer('domains/decline')}>
        {t('spaces.wanted.decline')}
      </StripButton>
      <StripButton variant="outline" disabled={isBusy} onClick={() => answer('domains')}>
        {t('spaces.access.allow')}
      </StripButton>
    </StripRow>
  )
}

/** What could not be read while the space stood still is read as soon as it runs. */
function useReadingAfterStart({ sessionId, directory }: StripProps, isRunning: boolean | null): void {
  const { ensureSessionRenderable } = useSessionSync()
  // A ref, because it only has to survive until the next run of the effect and should not cause a
  // render.
  const wasStopped = useRef(false)
  // Going from false to true loads the chat: first the directory's store is asked to bootstrap by
  // force, then the session is made renderable. Going from null to true does nothing, as the space
  // was never seen stopped.
  useEffect(() => {
    if (isRunning && wasStopped.current && directory) {
      getChildStoreRegistry()?.requestBootstrap({ directory, priority: 'selected', reason: 'server-connected', force: true })
      void ensureSessionRenderable(sessionId, true, directory)
    }
    // Set after the test, so that the test sees the previous value. Once the space runs this is
    // false, and switching to another session in it doesn't load everything again. Null clears it
    // as well.
    wasStopped.current = isRunning === false
  }, [isRunning, sessionId, directory, ensureSessionRenderable])
}
