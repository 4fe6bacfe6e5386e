/*
 * Shows which OpenCode program the server works with and lets the user choose another one or
 * restart it. The card reads the resolution from the server when it mounts and hands it to the
 * program row, which keeps the typed path as a draft of its own. A choice goes back up to the
 * card, which restarts OpenCode with it, reads the resolution again and tells the page. A failed
 * read puts a retry row in place of the rest, and a server that works with an address gets one
 * plain row without a field.
 */
import { useEffect, useId, useRef, useState, type FormEvent } from 'react'
import { restartOpenCode } from '../../../config/opencode/restart-opencode'
import { openCodeResolution, type OpenCodeResolution } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { callServer } from '../../../runtime/call-server'
import { isDesktopLocalRuntime, pickDesktopFile } from '../../../runtime/desktop-bridge'
import { Button } from '../../../ui/button'
import { IconButton } from '../../../ui/icon-button'
import { Input } from '../../../ui/input'
import { RetryRow } from '../../../kit/settings/retry-row'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { InstallOpenCode } from './install-opencode'

/**
 * The answer is read against the schema, so the card works with typed values. A failure reaches
 * the callers as a rejection, and both of them turn it into the retry row.
 */
const readResolution = () => callServer('/api/config/opencode-resolution', openCodeResolution)

type OpenCodeProgramCardProps = {
  /**
   * Called after a restart that succeeded and after an installation, but not after a restart that
   * failed.
   */
  onRestarted: () => void
  /** False: only the choice of the program, where the rest is said around it. */
  isWhole?: boolean
}

/** Which OpenCode this server works with. Until that is known there is no field: an empty one would be saved as the choice. */
export function OpenCodeProgramCard({ onRestarted, isWhole = true }: OpenCodeProgramCardProps) {
  const { t } = useI18n()
  const [known, setKnown] = useState<OpenCodeResolution | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const [isBusy, setBusy] = useState(false)
  // Without the second handler a failed first read would leave the card on its loading row, with
  // no way to try again.
  useEffect(() => void readResolution().then(setKnown, () => setFailed(true)), [])

  // Serves the retry row and every later refresh. It settles without throwing: a failed read keeps
  // the last known resolution in state but hides it behind the retry row, and the next good read
  // clears the failure.
  const readAgain = async () => {
    const read = await readResolution().catch(() => null)
    if (read) setKnown(read)
    setFailed(!read)
  }
  // The page is told at once and does not wait for the new reading.
  const noteInstalled = () => {
    void readAgain()
    onRestarted()
  }
  // Called without a program by the restart button, and with one when the user has chosen a path.
  // The result tells the program row whether it may drop its draft.
  const restart = async (program?: string) => {
    setBusy(true)
    const isDone = await restartOpenCode(t, program)
    if (isDone) {
      // Awaited before the result is returned: the row drops its draft on success and then shows
      // the configured path, which would still be the old one if this reading came later.
      await readAgain()
      onRestarted()
    }
    setBusy(false)
    return isDone
  }

  return (
    <SettingsCard title={isWhole && t('settings.morvalen.opencodeCli.title')}>
      {hasFailed && <RetryRow problem={t('settings.morvalen.opencodeCli.loadFailed')} onRetry={readAgain} />}
      {!hasFailed &&
        (known?.source === 'address' ? (
          <SettingsCardRow label={t('settings.morvalen.opencodeCli.atWork.address')} settingsItem="sessions.opencode-binary" />
        ) : (
          <>
            {known ? (
              <ProgramRow known={known} isBusy={isBusy} advises={isWhole} onChoose={restart} onInstalled={noteInstalled} />
            ) : (
              <AwaitedProgramRow />
            )}
            {isWhole && (
              <SettingsCardRow
                label={t('settings.morvalen.opencodeCli.restart.title')}
                description={t('settings.morvalen.opencodeCli.restart.description')}
                settingsItem="sessions.opencode-restart"
              >
                <Button variant="outline" size="sm" disabled={isBusy || !known} onClick={() => void restart()}>
                  {t('settings.morvalen.opencodeCli.actions.restart')}
                </Button>
              </SettingsCardRow>
            )}
          </>
        ))}
    </SettingsCard>
  )
}

/** As high as the one that is about to come. */
function AwaitedProgramRow() {
  const { t } = useI18n()
  return (
    <SettingsCardRow
      label={t('settings.morvalen.opencodeCli.field.binaryPath')}
      description={t('common.loading')}
      footer={<div className="box-content h-8 pb-1 pointer-coarse:h-touch" />}
    />
  )
}

type ProgramRowProps = {
  known: OpenCodeResolution
  isBusy: boolean
  advises: boolean
  /**
   * Resolves to whether the restart with this program succeeded; on false the row keeps what was
   * typed.
   */
  onChoose: (program: string) => Promise<boolean>
  onInstalled: () => void
}

/**
 * The source decides what the row permits: under a policy or an environment variable the field is
 * read-only and has no browse button. The advice to install appears only for the demonstration
 * source, when no program was detected and the card is shown whole.
 */
function ProgramRow({ known: { configured, source, detectedNow, example = '' }, isBusy, advises, onChoose, onInstalled }: ProgramRowProps) {
  const { t } = useI18n()
  const labelId = useId()
  const field = useRef<HTMLInputElement>(null)
  const [draft, setDraft] = useState<string | null>(null)
  // Null means untouched, while an empty string is a real draft. With "/usr/bin/opencode"
  // configured and the field emptied, the text is "" and counts as a change, so the choice can be
  // cleared.
  const text = draft ?? configured
  const program = withoutQuotes(text)
  // Compared without quotes and outer spaces: typing "/opt/opencode" in quotes over the same
  // configured path is no change and offers no save button.
  const isChanged = program !== configured
  const isFixed = source === 'policy' || source === 'environment'
  const address = findAddress(program)
  /** The button that did it may be gone: the keyboard goes on in the field. */
  const fill = (path: string) => {
    setDraft(path)
    field.current?.focus()
  }
  // A dialog that brings no file leaves the draft as it was. A picked file only fills the field;
  // the user still has to save it.
  const browse = async () => {
    const picked = await pickDesktopFile({ title: t('common.pick.file') })
    if (picked.success) fill(picked.path)
  }
  const choose = async (path: string) => {
    // The path goes into the field before the restart is tried, so a found program that fails to
    // start stays there to be corrected.
    fill(path)
    if (await onChoose(withoutQuotes(path))) setDraft(null)
  }
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // The conditions of the button are repeated here because the Enter key can submit a form that
    // shows no button.
    if (isChanged && !isBusy && !address) void choose(text)
  }
  return (
    <SettingsCardRow
      label={t('settings.morvalen.opencodeCli.field.binaryPath')}
      description={t(`settings.morvalen.opencodeCli.atWork.${source}`)}
      labelId={labelId}
      settingsItem="sessions.opencode-binary"
      footer={
        <form data-unsaved={isChanged} className="flex flex-wrap gap-2 pb-1" onSubmit={submit}>
          <Input
            ref={field}
            dir={text ? 'ltr' : undefined}
            aria-labelledby={labelId}
            placeholder={t('settings.morvalen.opencodeCli.field.binaryPathPlaceholder', { example })}
            value={text}
            readOnly={isBusy || isFixed}
            className="flex-[1_1_16rem] not-placeholder-shown:font-mono"
            onChange={(event) => setDraft(event.target.value)}
          />
          {isDesktopLocalRuntime() && !isFixed && (
            <IconButton
              icon="folder"
              label={t('settings.morvalen.opencodeCli.actions.browse')}
              disabled={isBusy}
              onClick={() => void browse()}
            />
          )}
          {isChanged && !address && (
            <Button type="submit" disabled={isBusy}>
              {t(`settings.morvalen.opencodeCli.actions.${isBusy ? 'trying' : 'saveAndReload'}`)}
            </Button>
          )}
          <p role="status" className="basis-full text-meta text-muted-foreground wrap-anywhere empty:hidden">
            {address && t('settings.morvalen.opencodeCli.field.address', { address })}
          </p>
          {advises && source === 'demonstration' && !detectedNow && <InstallOpenCode onInstalled={onInstalled} />}
          {text === '' && detectedNow && (
            <Button variant="outline" className="max-w-full" onClick={() => void choose(detectedNow)}>
              <bdi className="truncate">{t('settings.morvalen.opencodeCli.field.found', { path: detectedNow })}</bdi>
            </Button>
          )}
        </form>
      }
    />
  )
}

/** Of an OpenCode that runs already. Only the start of the server can name one. */
function findAddress(text: string): string | null {
  if (/^https?:\/\//i.test(text)) return text
  return /^[\w.-]+:\d+\/?$/.test(text) ? `http://${text}` : null
}

/** File managers copy paths in quotes. */
function withoutQuotes(text: string): string {
  const trimmed = text.trim()
  // The closing quote must be the same as the opening one, so a path with a single stray quote
  // keeps it. Two quotes with nothing between give an empty string, which ?? lets through where ||
  // would bring the quotes back.
  return (/^(["'])(.*)\1$/.exec(trimmed)?.[2] ?? trimmed).trim()
}
