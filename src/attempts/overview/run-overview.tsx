import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { setCurrentSession } from '../../sessions/current-session'
import { useUIStore } from '../../shell/ui-store'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { hideAnnouncement } from '../../sync/requests/request-toasts'
import { Button } from '../../ui/button'
import { FullPage } from '../../ui/full-page'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { selectText } from '../../ui/select-text'
import { archiveMembers, renameInPage } from './page-actions'
import { RunMembers } from './run-members'
import { type ShownRun, useRun } from './use-run'

const leave = () => useUIStore.getState().closeMainSurfaces()

/** The page gets the keys back: the next Escape leaves it. */
const endRenaming = (field: HTMLElement) => field.closest('section')?.focus()

/** Several attempts at one thing side by side, in the place of the chat. */
export function RunOverview() {
  const runKey = useUIStore((state) => state.runOverviewKey)
  return runKey === null ? null : <RunOverviewPage key={runKey} runKey={runKey} />
}

function RunOverviewPage({ runKey }: { runKey: string }) {
  const { t } = useI18n()
  const run = useRun(runKey)
  const [isRenaming, setRenaming] = useState(false)
  const { group, lanes, fusions, starting } = run
  const title = group?.title ?? starting[0]?.membership.title ?? t('chat.parallel.defaultTitle')
  const isEmpty = lanes.length + fusions.length + starting.length === 0
  const [isBusy, setBusy] = useState(false)
  const act = async (action: () => Promise<unknown>) => {
    setBusy(true)
    await action().finally(() => setBusy(false))
  }
  useWayOut(run, isBusy)
  useOwnNotices(run)

  const actions = group && (
    <>
      <IconButton icon="pencil" label={t('multirun.overview.rename.aria')} onClick={() => setRenaming(true)} />
      <Button
        variant="ghost"
        size="sm"
        // Attempts that are still being started would begin all the same.
        disabled={starting.length > 0 || isBusy}
        onClick={() => void act(() => archiveMembers([...fusions, ...lanes], t).then((isDone) => isDone && leave()))}
      >
        {t('multirun.overview.archive.action')}
      </Button>
    </>
  )
  return (
    <FullPage title={title} backLabel={t('multirun.overview.back')} isFocused actions={actions} onLeave={leave}>
      {isRenaming && group && (
        <Input
          autoFocus
          dir="auto"
          defaultValue={title}
          aria-label={t('multirun.overview.rename.aria')}
          // It takes no room: when it goes, nothing moves away from under the press that has left it.
          className="relative z-10 mx-page -mb-8 w-auto shrink-0 pointer-coarse:-mb-touch"
          onFocus={selectText}
          onKeyDown={(event) => {
            if (isImeComposing(event)) return
            if (event.key === 'Enter') endRenaming(event.currentTarget)
            if (event.key !== 'Escape') return
            // The page itself stays.
            event.preventDefault()
            event.currentTarget.value = title
            endRenaming(event.currentTarget)
          }}
          onBlur={({ target: { value } }) => {
            // Whoever looks something up in another window comes back to it.
            if (!document.hasFocus()) return
            setRenaming(false)
            if (value.trim() && value.trim() !== title) void renameInPage(group, value, t)
          }}
        />
      )}
      {/* When all of them go into the archive, the page is left as soon as they are there. */}
      {isEmpty && !isBusy && (
        <div className="flex flex-1 flex-col items-center justify-center gap-3 p-6 text-center text-muted-foreground">
          <p>{t('multirun.overview.missing')}</p>
          <Button variant="outline" onClick={leave}>
            {t('multirun.overview.back')}
          </Button>
        </div>
      )}
      {!isEmpty && <RunMembers {...{ run, isBusy, act }} />}
    </FullPage>
  )
}

/** Each card says what its attempt waits for. A notice of that would lie over them. */
function useOwnNotices({ lanes, fusions }: ShownRun): void {
  const bySession = usePendingRequestsStore((state) => state.bySession)
  useEffect(() => {
    for (const { id } of [...lanes, ...fusions].flatMap(({ family }) => family)) {
      const { permissions = [], forms = [] } = bySession.get(id) ?? {}
      permissions.forEach((request) => hideAnnouncement('permission', request))
      forms.forEach((request) => hideAnnouncement('form', request))
    }
  }, [lanes, fusions, bySession])
}

/**
 * Where there is nothing to compare, the user is led to what there is: the one chat, or the prompt that came back. Sessions that go
 * into the archive one after another are waited for.
 */
function useWayOut({ lanes, fusions, starting }: ShownRun, isBusy: boolean): void {
  const before = useRef({ sessions: 0, starting: 0 })
  const [first, ...others] = [...lanes, ...fusions]
  const sessions = first ? 1 + others.length : 0
  const lone = sessions === 1 ? first!.session : null
  useEffect(() => {
    const { sessions: hadSessions, starting: wereStarting } = before.current
    before.current = { sessions: Math.max(hadSessions, sessions), starting: starting.length }
    if (isBusy || starting.length > 0 || sessions > 1 || (!lone && (hadSessions > 0 || wereStarting === 0))) return
    leave()
    if (lone) setCurrentSession(lone.id, lone.directory)
  }, [sessions, starting.length, lone, isBusy])
}
