/*
 * Shows an available update and carries it out. For shells, progress and actions come in through
 * props; for "web", a hook in this file installs on the server, waits for the new one and reloads
 * the page. One function picks the footer's single action from the runtime and its stage. If that
 * action would stop running agents or terminal commands, the first press only lists them and the
 * second goes ahead.
 */
import { useEffect, useState } from 'react'
import { pause } from '../../lib/pause'
import type { UpdateCheckResult } from '../../contract/updates'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { listSessionsAtWork } from '../../sessions/lists/sessions-at-work'
import type { UpdateState } from '../../shell/updates/update-store'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { listTerminalCommands } from '../../terminal/sessions/terminal-calls'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { openExternalLink } from '../../ui/external-link'
import { Icon, type IconName } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { ReleaseNotes } from './release-notes'
import { installServerUpdate, readServerStart, waitForUpdateApplied } from './server-update'
import { TunnelWarning } from './tunnel-warning'
import { UpdateCommand } from './update-command'

type UpdateDialogProps = Partial<Pick<UpdateState, 'downloading' | 'downloaded' | 'installing' | 'progress' | 'runtimeType'>> & {
  error?: string | null
  open: boolean
  onOpenChange(open: boolean): void
  info: UpdateCheckResult | null
  onDownload?(): void
  onRestart?(): void
}

const busyTexts = {
  updating: 'updateDialog.status.installingUpdate',
  restarting: 'updateDialog.status.serverRestarting',
  reconnecting: 'updateDialog.status.waitingForServer',
} as const

/** The one dialog of every place that offers an update: of a shell, or for "web" of the server. */
export function UpdateDialog(props: UpdateDialogProps) {
  const { open, onOpenChange, info, downloading, progress, runtimeType = 'desktop' } = props
  const { t } = useI18n()
  const server = useServerUpdate(info)
  const isWeb = runtimeType === 'web'
  // An error handed in by the caller wins over the one from the server update.
  const error = props.error ?? server.error
  const notes = info?.body?.trim()
  const { releaseUrl, installBlocked } = info ?? {}
  const action = chooseAction(props, server)
  const atWork = useAgentsAtWork()
  // Asks when the dialog opens, so the list reflects that moment and isn't refreshed while it
  // stays open.
  const commands = useTerminalCommands(open)
  const [isWarned, setWarned] = useState(false)
  // Needs an action that both stops agents and can run. One session and two commands make 3, so
  // the press is held back; with none at work the first press acts at once.
  const stopsAgents = Boolean(action?.stopsAgents && action.run && atWork.length + commands.length > 0)
  // An action without `run` makes the press do nothing; its button is marked with `aria-disabled`
  // and can still be pressed.
  const run = () => (stopsAgents && !isWarned ? setWarned(true) : action?.run?.())
  // Resets the warning together with the error, so the next use of the dialog has to list the
  // interrupted work again before it goes ahead.
  const forget = () => {
    server.forgetError()
    setWarned(false)
  }
  // The terminal is offered only after a failed update of the server, and not where the desktop
  // app owns the install or it has to be done by hand.
  const offersCommand = isWeb && server.error !== null && info?.packageManager !== 'desktop-app' && installBlocked !== 'manual-install'
  return (
    <Dialog open={open} onOpenChange={(next) => server.busy || onOpenChange(next)} onOpenChangeComplete={forget}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle className="flex items-center gap-2">
            <Icon name="download-cloud" />
            {t(server.busy && server.busy !== 'updating' ? 'updateDialog.header.updating' : 'updateDialog.header.updateAvailable')}
          </DialogTitle>
          <DialogDescription>
            <bdi dir="ltr">{[info?.currentVersion, info?.version].filter(Boolean).join(' → ')}</bdi>
          </DialogDescription>
        </DialogHeader>
        {server.busy && (
          <div role="status" className="rounded-lg border p-3">
            <p className="flex items-center gap-2">
              <Spinner />
              {t(busyTexts[server.busy])}
            </p>
            <p className="mt-1 text-meta text-muted-foreground">{t('updateDialog.status.autoReloadHint')}</p>
          </div>
        )}
        {!server.busy && notes && <ReleaseNotes notes={notes} />}
        {offersCommand && (
          <div className="flex flex-col gap-1.5">
            <p className="flex items-center gap-2 text-muted-foreground">
              <Icon name="terminal" />
              {t('updateDialog.fallback.updateViaTerminal')}
            </p>
            <UpdateCommand command={info?.updateCommand} />
          </div>
        )}
        {downloading && !isWeb && runtimeType !== 'mobile' && <DownloadProgress progress={progress} />}
        {isWeb && !server.busy && <TunnelWarning />}
        {isWeb && installBlocked === 'desktop-host' && <p>{t('updateDialog.desktopHostInstall', { version: info?.version ?? '' })}</p>}
        {error && (
          <p role="alert" className="rounded-lg border border-error-border bg-error-background px-3 py-2 whitespace-pre-wrap">
            {error}
          </p>
        )}
        {stopsAgents && isWarned && <BrokenOffWork sessions={atWork} commands={commands} />}
        <DialogFooter>
          {releaseUrl && (
            <Button variant="ghost" className="sm:me-auto" onClick={() => void openExternalLink(releaseUrl)}>
              <Icon name="external-link" />
              {t('updateDialog.actions.openRelease')}
            </Button>
          )}
          {action && (
            <Button aria-disabled={!action.run} onClick={run}>
              {action.icon ? <Icon name={action.icon} /> : <Spinner />}
              {t(stopsAgents && isWarned ? 'updateDialog.actions.stopAndUpdate' : action.label)}
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

function DownloadProgress({ progress }: Pick<UpdateDialogProps, 'progress'>) {
  const { t } = useI18n()
  // 30 of 120 bytes give 25. A total that is missing or 0 gives 0 and avoids a division by zero.
  const percent = progress?.total ? Math.round((progress.downloaded / progress.total) * 100) : 0
  return (
    <div role="progressbar" aria-label={t('updateDialog.status.downloadingPayload')} aria-valuenow={percent}>
      <p className="flex justify-between">
        {t('updateDialog.status.downloadingPayload')}
        <span className="tabular-nums">{percent} %</span>
      </p>
      <div className="mt-2 h-1 rounded-full bg-active">
        <div className="h-full rounded-full bg-primary" style={{ width: `${percent}%` }} />
      </div>
    </div>
  )
}

/**
 * Terminal commands come first, then sessions; a session whose title is blank gets the text for
 * untitled ones.
 */
function BrokenOffWork({ sessions, commands }: { sessions: readonly SessionRecord[]; commands: readonly string[] }) {
  const { t } = useI18n()
  return (
    <div role="alert" className="rounded-lg border border-warning-border bg-warning-background px-3 py-2">
      <p>{t('updateDialog.atWork')}</p>
      <ul className="mt-1 max-h-32 list-disc overflow-y-auto ps-5">
        {commands.map((command) => (
          <li key={command} className="font-mono">
            <bdi>{command}</bdi>
          </li>
        ))}
        {sessions.map(({ id, title }) => (
          <li key={id}>
            <bdi>{title.trim() || t('sessions.sidebar.session.untitled')}</bdi>
          </li>
        ))}
      </ul>
    </div>
  )
}

function useTerminalCommands(isAsked: boolean): string[] {
  const [commands, setCommands] = useState<string[]>([])
  useEffect(() => {
    // A failed request is ignored and leaves the list as it was, so it can't block the update.
    if (isAsked) listTerminalCommands().then(setCommands, () => {})
  }, [isAsked])
  return commands
}

/** Without `run` it only tells what is under way. */
type Action = { label: TranslationKey; icon?: IconName; stopsAgents?: boolean; run?(): void }

/**
 * The order of the tests matters, since the first stage that fits decides. A missing runtime takes
 * the desktop path at the end, in line with the default in the dialog. Null means that the footer
 * has no action button.
 */
function chooseAction(props: UpdateDialogProps, server: ReturnType<typeof useServerUpdate>): Action | null {
  const { runtimeType, info, downloading, downloaded, installing, onDownload, onRestart } = props
  if (runtimeType === 'mobile') {
    // Prefers the direct download and falls back to the release page; with neither there is
    // nothing to open.
    const address = info?.downloadUrl ?? info?.releaseUrl
    if (!address) return null
    return { label: 'updateDialog.actions.openMobileUpdate', icon: 'external-link', run: () => void openExternalLink(address) }
  }
  if (runtimeType === 'web') {
    // Has neither `run` nor an icon, so the button shows a spinner and a second install can't be
    // started.
    if (server.busy) return { label: 'updateDialog.status.updating' }
    if (info?.installBlocked === 'desktop-host') return null
    return { label: 'updateDialog.actions.updateNow', icon: 'download', stopsAgents: true, run: server.start }
  }
  if (downloading) return { label: 'updateDialog.status.downloading' }
  // Downloading interrupts nobody, so unlike the restart below it isn't marked as stopping agents.
  if (!downloaded) return { label: 'updateDialog.actions.downloadUpdate', icon: 'download', run: onDownload }
  if (installing) return { label: 'updateDialog.status.restarting' }
  return { label: 'updateDialog.actions.restartToUpdate', icon: 'restart', stopsAgents: true, run: onRestart }
}

/** The sessions that a server which starts anew would break off. */
function useAgentsAtWork(): readonly SessionRecord[] {
  // The values of these two calls are dropped on purpose: they subscribe the component, so that it
  // renders again and takes a fresh list when a status or the active sessions change.
  useSessionStatusStore((state) => state.statusById)
  useGlobalSessions((state) => state.activeSessions)
  return listSessionsAtWork()
}

/**
 * Holds the stage and the error of one server update. `busy` runs from "updating" through
 * "restarting" to "reconnecting"; while it is set, the dialog refuses to close and hides the
 * notes.
 */
function useServerUpdate(info: UpdateCheckResult | null) {
  const { t } = useI18n()
  const [busy, setBusy] = useState<keyof typeof busyTexts | null>(null)
  const [error, setError] = useState<string | null>(null)

  // An undefined text falls back to the general message, so outcomes that carry no error can be
  // passed straight in.
  function fail(text = t('updateDialog.error.updateFailed')): void {
    setBusy(null)
    setError(text)
  }

  async function update(): Promise<void> {
    setBusy('updating')
    setError(null)
    // Must come before the install: the wait compares this value with later answers to tell the
    // new server from the old one.
    const previousStart = await readServerStart()
    const installed = await installServerUpdate()
    if (!installed.success) return fail(installed.error)
    // Gives a server that restarts by itself two seconds to go down before the first poll. Without
    // a restart of its own, the polling begins at once.
    if (installed.autoRestart) {
      setBusy('restarting')
      await pause(2_000)
    }
    setBusy('reconnecting')
    const waited = await waitForUpdateApplied(installed.target, info?.currentVersion, { previousStart })
    // On success `busy` stays set, so the dialog remains locked until the reload replaces the
    // page. A timeout gets its own text, since the update may still be under way.
    if (waited.status === 'applied') location.reload()
    else fail(waited.status === 'failed' ? waited.error : t('updateDialog.error.takingLonger'))
  }

  return { busy, error, start: () => void update(), forgetError: () => setError(null) }
}
