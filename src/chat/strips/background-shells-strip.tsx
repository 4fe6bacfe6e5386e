/*
 * Shows the background shells that belong to a session or its subagents, with their running time
 * and a way to stop them. The shells come from their store, are narrowed to the session's family
 * and sorted by start. One shell is a plain row; two or more go into a list that can be opened,
 * with a button to stop them all. Stopping marks the ids locally and sends the requests; a row
 * goes when its shell leaves the store.
 */
import { useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useI18n } from '../../i18n/i18n-provider'
import { opencodeClient } from '../../runtime/opencode/client'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { formatStopwatch } from '../../sessions/lists/time-labels'
import { type BackgroundShell, useBackgroundShellsStore } from '../../sync/activity/background-shells-store'
import { findSession, listAncestors } from '../../sync/session-family'
import { toast } from '../../ui/toast'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { useSecondTick } from '../../ui/use-ticker'
import { StripButton, StripList, UnaskedButton, UnaskedRow } from '../../kit/panels/strip-parts'
import type { StripProps } from '../../shell/chat/session-strips'

/** The background shells of the session and of its subagents, the oldest first. */
function useSessionBackgroundShells(sessionId: string): BackgroundShell[] {
  // The filter makes a new array on each run, so the shallow comparison is needed to keep the old
  // one while the same shells are in it.
  const shells = useBackgroundShellsStore(useShallow(({ byId }) => [...byId.values()].filter(({ background }) => background)))
  // Whose subagent a session is may be learned later than its shell.
  return useGlobalSessions(
    useShallow(() => {
      // A shell counts when its session is this one or has this one among its ancestors at any
      // depth, so a subagent's subagent is included.
      const own = shells.filter(({ sessionID }) => sessionID === sessionId || listAncestors(sessionID).has(sessionId))
      return own.toSorted((one, other) => one.startedAt - other.startedAt)
    }),
  )
}

export function BackgroundShellsStrip({ sessionId, directory }: StripProps) {
  const { t } = useI18n()
  const shells = useSessionBackgroundShells(sessionId)
  const [isOpen, setOpen] = useState(false)
  // Ids stay here after a successful request, which keeps the button disabled until the shell
  // itself is gone. Only a failure takes them out.
  const [stoppingIds, setStoppingIds] = useState<readonly string[]>([])
  // Stands after the hooks, which must run in the same order on each render. The open state lasts
  // through a time without shells, as the component stays mounted.
  if (shells.length === 0) return null
  const isStopping = ({ id }: BackgroundShell) => stoppingIds.includes(id)

  /** A shell leaves the strip when its end is told. */
  function stop(wanted: readonly BackgroundShell[]): void {
    // Shells already being stopped are left out, so "stop all" after a single stop asks only for
    // the rest.
    const running = wanted.filter((shell) => !isStopping(shell))
    setStoppingIds((ids) => [...ids, ...running.map(({ id }) => id)])
    // One request goes out for each session: with shells a and b of one session and c of another
    // there are two, and each can fail without the other.
    for (const sessionID of new Set(running.map((shell) => shell.sessionID))) {
      const group = running.filter((shell) => shell.sessionID === sessionID)
      // The session's own directory is known from the props. For a subagent it comes from its
      // record, and where that is missing or empty from its first shell. The group has at least
      // one shell, since the session ids were taken from the same list.
      opencodeClient
        .stopBackgroundShells({
          sessionID,
          sessionDirectory: (sessionID === sessionId ? directory : findSession(sessionID)?.directory) || group[0]!.directory,
          shells: group.map(({ id, directory: shellDirectory, command }) => ({ shellID: id, shellDirectory, command })),
        })
        .catch(() => {
          // Only the shells of the failed request can be stopped again; the others keep their
          // mark.
          setStoppingIds((ids) => ids.filter((id) => !group.some((shell) => shell.id === id)))
          toast.error(t('chat.toolPart.background.stopFailed'))
        })
    }
  }

  // The ids as one string, such as "a b", which changes when a shell comes or goes.
  const list = shells.map(({ id }) => id).join(' ')
  const rows = shells.map((shell) => (
    <BackgroundShellRow
      key={shell.id}
      shell={shell}
      list={list}
      fromSubagent={shell.sessionID !== sessionId}
      stopping={isStopping(shell)}
      onStop={() => stop([shell])}
    />
  ))
  // Disabled only when every shell is being stopped; while one is left, a click reaches just that
  // one.
  const stopAll = (
    // It takes the place of the button that stops a single one as soon as there are two.
    <UnaskedButton list={list} disabled={shells.every(isStopping)} onClick={() => stop(shells)}>
      {t('chat.backgroundShells.stopAll')}
    </UnaskedButton>
  )
  const title = t('chat.backgroundShells.count', { count: shells.length })
  return (
    <div role="group" aria-label={t('chat.backgroundShells.aria')}>
      {shells.length === 1 ? (
        rows
      ) : (
        <StripList icon="terminal" title={title} isOpen={isOpen} onToggle={() => setOpen(!isOpen)} action={stopAll}>
          {rows}
        </StripList>
      )}
    </div>
  )
}

type BackgroundShellRowProps = { shell: BackgroundShell; list: string; fromSubagent: boolean; stopping: boolean; onStop(): void }

/**
 * The command is cut to the row's width, and the tooltip has it in full with its line breaks.
 */
function BackgroundShellRow({ shell: { command, startedAt }, list, fromSubagent, stopping, onStop }: BackgroundShellRowProps) {
  const { t } = useI18n()
  return (
    <UnaskedRow icon="terminal" list={list}>
      <Tooltip disableHoverablePopup={false}>
        <TooltipTrigger asChild>
          <span dir="ltr" className="truncate font-mono text-meta">
            {command}
          </span>
        </TooltipTrigger>
        <TooltipContent
          dir="ltr"
          side="top"
          sideOffset={6}
          className="max-h-[50vh] overflow-y-auto font-mono whitespace-pre-wrap wrap-anywhere"
        >
          {command}
        </TooltipContent>
      </Tooltip>
      {fromSubagent && <span className="shrink-0 text-meta">{t('chat.backgroundShells.subagent')}</span>}
      <ShellElapsedTime startedAt={startedAt} />
      <StripButton aria-label={t('chat.backgroundShells.stopAria', { command })} disabled={stopping} onClick={onStop}>
        {t('chat.backgroundShells.stop')}
      </StripButton>
    </UnaskedRow>
  )
}

function ShellElapsedTime({ startedAt }: { startedAt: number }) {
  const { t } = useI18n()
  // A shell may have started after the last tick: a tick of 5000 and a start at 5400 would give
  // -400, so the time begins at 0.
  const duration = formatStopwatch(Math.max(0, useSecondTick(true) - startedAt))
  return (
    <span title={t('chat.backgroundShells.elapsed', { duration })} className="ms-auto shrink-0 text-meta tabular-nums">
      {duration}
    </span>
  )
}
