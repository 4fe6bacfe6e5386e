/*
 * Draws the settings rows that check for an update and offer it. Both exported rows feed the same
 * presentational row: one from the shared update store, the other from local state that it fills
 * by asking the server. Pressing update opens a dialog, through a flag in the store or through the
 * row's own state. When the install is blocked, instructions take the place of the update button.
 */
import { useEffect, useState } from 'react'
import type { UpdateCheckResult } from '../../../contract/updates'
import { useI18n } from '../../../i18n/i18n-provider'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { isPhoneShell } from '../../../runtime/platform'
import { explainFailure } from '../../../sessions/describe-failure'
import { checkForUpdates } from '../../../shell/updates/update-actions'
import { fetchServerUpdateCheck } from '../../../shell/updates/update-check'
import { type UpdateState, useUpdateStore } from '../../../shell/updates/update-store'
import { Button } from '../../../ui/button'
import { Spinner } from '../../../ui/spinner'
import { UpdateCommand } from '../update-command'
import { UpdateDialog } from '../update-dialog'

type UpdateRowProps = Pick<UpdateState, 'info' | 'checking' | 'available' | 'error'> & {
  label: string
  onCheck: () => void
  onUpdate: () => void
}

/** The button to check stays there whatever became of the last check, but for a server that has nowhere to look. */
function UpdateRow({ label, info, checking, available, error, onCheck, onUpdate }: UpdateRowProps) {
  const { t } = useI18n()
  const version = info?.version ?? ''
  // No info yet counts as having a source, so a first check stays possible. Info without a version
  // means there is nowhere to look.
  const hasSource = !info || version !== ''
  // The order decides which text wins: a running check hides an old error, and an error hides an
  // update that was found earlier.
  const state = () => {
    if (checking)
      return (
        <span className="flex items-center gap-1.5">
          <Spinner className="size-3.5" />
          {t('settings.morvalen.about.state.checking')}
        </span>
      )
    if (error) return <span className="text-error">{t('settings.morvalen.about.state.failed', { reason: explainFailure(error) })}</span>
    if (available) return t('settings.morvalen.about.state.available', { version })
    if (!info) return t('settings.morvalen.about.state.unchecked')
    return t(hasSource ? 'settings.morvalen.about.state.upToDate' : 'settings.morvalen.about.state.noFeed')
  }
  // During a new check the old info may still be present, so the offer is withdrawn until the
  // check ends.
  const isOffered = available && !checking
  return (
    <SettingsCardRow
      label={label}
      description={<span role="status">{state()}</span>}
      footer={isOffered && info?.installBlocked && <UpdateInstructions info={info} />}
    >
      {isOffered && !info?.installBlocked && (
        <Button size="sm" onClick={onUpdate}>
          {t('settings.morvalen.about.actions.updateToVersion', { version })}
        </Button>
      )}
      {(hasSource || error !== null) && (
        <Button variant="outline" size="sm" disabled={checking} onClick={onCheck}>
          {t('settings.morvalen.about.actions.checkForUpdates')}
        </Button>
      )}
    </SettingsCardRow>
  )
}

/**
 * The two named reasons get a sentence of their own. Other reasons fall through to the terminal
 * command, which has a default if the server sends none.
 */
function UpdateInstructions({ info: { installBlocked, version = '', updateCommand } }: { info: UpdateCheckResult }) {
  const { t } = useI18n()
  if (installBlocked === 'desktop-host') return <p className="text-meta">{t('updateDialog.desktopHostInstall', { version })}</p>
  if (installBlocked === 'manual-install')
    return <p className="text-meta">{t('settings.morvalen.about.manualInstallUpdate', { version })}</p>
  return (
    <div className="flex flex-col gap-2 text-meta">
      <p>{t('settings.morvalen.about.serviceManagerUpdate', { version })}</p>
      <UpdateCommand command={updateCommand} />
    </div>
  )
}

/** What this window updates by itself: its shell, or in a browser the server. */
export function OwnUpdateRow({ label }: { label: string }) {
  const { info, checking, available, error } = useUpdateStore()
  // Opening also clears the store's error, so the dialog doesn't start with the failure of an
  // earlier attempt.
  const open = () => useUpdateStore.setState({ isDialogOpen: true, error: null })
  return <UpdateRow {...{ label, info, checking, available, error }} onCheck={() => void checkForUpdates()} onUpdate={open} />
}

type Check = Pick<UpdateState, 'info' | 'checking' | 'available' | 'error'>

const unchecked: Check = { info: null, checking: false, available: false, error: null }

/**
 * Both outcomes become a complete state built on `unchecked`, with `checking` false. Callers can
 * pass the result straight to `setCheck` and need no failure handler.
 */
const checkServer = (): Promise<Check> =>
  fetchServerUpdateCheck().then(
    (info) => ({ ...unchecked, info, available: info.available }),
    (error: unknown) => ({ ...unchecked, error }),
  )

/** For shells, whose server is updated apart from them. */
export function ServerUpdateRow({ label }: { label: string }) {
  // A phone may pay for what it asks: there the user decides when.
  const [looksAtOnce] = useState(() => !isPhoneShell())
  // Starts as checking when the effect below is about to ask, so the first render doesn't show
  // "unchecked" for a moment.
  const [check, setCheck] = useState<Check>({ ...unchecked, checking: looksAtOnce })
  const [isOpen, setOpen] = useState(false)
  // Keeps the previous info while asking; the answer then replaces the whole state, so a failed
  // check also drops the info found before.
  const run = () => {
    setCheck({ ...check, checking: true })
    void checkServer().then(setCheck)
  }
  // `looksAtOnce` is fixed by its state initializer and has no setter here, so this asks on mount
  // and not again on later renders.
  useEffect(() => {
    if (looksAtOnce) void checkServer().then(setCheck)
  }, [looksAtOnce])
  return (
    <>
      <UpdateRow label={label} {...check} onCheck={run} onUpdate={() => setOpen(true)} />
      <UpdateDialog open={isOpen} onOpenChange={setOpen} info={check.info} runtimeType="web" />
    </>
  )
}
