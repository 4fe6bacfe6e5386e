/*
 * Draws the fields for adding or changing a server and carries an attempt to save or test it
 * through to its answer. Saving, testing and the two buttons for doubles go through `run`, which
 * locks the form, clears the last answer, waits, and sorts what comes back into a status, a
 * message or a call of `onSaved`. A counter in a ref marks the latest attempt, so that an answer
 * which comes after the form is gone changes nothing in it. Whether the typed address is a link
 * decides which fields are shown and which way of saving is taken.
 */
import { type FormEvent, useEffect, useId, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { DesktopHost } from '../../runtime/hosts/desktop-hosts'
import { hostApiUrl } from '../../runtime/hosts/host-addresses'
import type { HostProbeResult, HostStatus } from '../../runtime/hosts/probes'
import { parseServerAddress } from '../../runtime/hosts/tunnel-link'
import { SecretField } from '../../kit/settings/secret-field'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { Input } from '../../ui/input'
import { type Double, isConnectLink, probeAddress, type SaveAnswer, saveServerByAddress, saveServerByLink } from './add-server'
import { offerToGo } from './go-to-server'
import { describeProbe } from './server-status'
import { StatusDot } from './status-dot'
import { noteChoice } from './switch-server'

type ServerFormProps = {
  /** Changes this one. */
  host?: DesktopHost
  /** The server doesn't answer where it is saved. Another one is added beside it. */
  isLost?: boolean
  /** What the fields begin with, for one that isn't saved. */
  address?: string
  submitLabel: string
  /** `hasChosen`: by then the window goes to another server. */
  onSaved: (host: DesktopHost, hasChosen: boolean) => unknown
  onCancel?: () => void
}

/** An address with a name, or a link, which brings its name along. */
export function ServerForm({
  host,
  isLost = false,
  address: initialAddress = host ? hostApiUrl(host) : '',
  submitLabel,
  onSaved,
  onCancel,
}: ServerFormProps) {
  const { t } = useI18n()
  const id = useId()
  // The props give only the first values. A later change of `host` or `address` doesn't reach
  // fields that are already mounted.
  const [address, setAddress] = useState(initialAddress)
  const [label, setLabel] = useState(host?.label ?? '')
  const [token, setToken] = useState('')
  const [isBusy, setBusy] = useState(false)
  const [result, setResult] = useState<HostProbeResult | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const [double, setDouble] = useState<Double | undefined>()
  // The number of the latest attempt. It is a ref because a running attempt has to read the
  // present value, not that of its own render.
  const attempt = useRef(0)
  // Somebody who leaves the form while a server is looked for doesn't want it any more.
  useEffect(() => () => void (attempt.current += 1), [])
  const isLink = isConnectLink(address)
  // Needed only for the test. Saving takes the address as it was typed, so one that can't be
  // parsed here turns off the test button but not the submit button.
  const parsed = parseServerAddress(address)
  // The token field begins empty even where the server has a saved token, so anything typed there
  // counts as a change.
  const isChanged = address !== initialAddress || label !== (host?.label ?? '') || token !== ''

  const forgetAnswer = () => {
    setResult(null)
    setProblem(null)
    setDouble(undefined)
  }
  // Runs one attempt. `action` gets `isWanted` so that it can ask, between its own steps, whether
  // somebody still waits.
  const run = async (action: (isWanted: () => boolean) => Promise<SaveAnswer | HostProbeResult>) => {
    const own = (attempt.current += 1)
    const isWanted = () => own === attempt.current
    // Taken before the wait and asked after it, so that it covers the whole attempt.
    const hasChosen = noteChoice()
    setBusy(true)
    forgetAnswer()
    try {
      const answer = await action(isWanted)
      // The buttons that start an attempt are disabled during one, so only leaving the form leads
      // here, and `isBusy` needs no reset. A server that was saved nonetheless is offered, as
      // `onSaved` is no longer called.
      if (!isWanted()) {
        if ('kind' in answer && answer.kind === 'saved') offerToGo(answer.host)
        return
      }
      // A probe result has no `kind`, which tells a test from a save. `onSaved` is awaited, so the
      // form stays locked until the caller has finished. An answer of a kind not named here leaves
      // no message.
      if (!('kind' in answer)) setResult(answer)
      else if (answer.kind === 'saved') await onSaved(answer.host, hasChosen())
      else if (answer.kind === 'unusable') setResult(answer.result)
      else if (answer.kind === 'problem') {
        setProblem(t(...answer.text))
        // With a double, the buttons appear that save in spite of it.
        setDouble(answer.double)
      }
    } catch (error) {
      if (!isWanted()) return
      setProblem(explainFailure(error, t('onboarding.remoteConnection.errors.failedToSaveConnection')))
    }
    setBusy(false)
  }
  const save = (event: FormEvent) => {
    event.preventDefault()
    if (!isBusy && address.trim())
      void run((isWanted) =>
        isLink
          ? saveServerByLink(address, isWanted)
          : saveServerByAddress(address, label, isWanted, { known: host, isLost, token: token.trim() }),
      )
  }
  // Saves after a double was found: either the double's own entry gets the typed address, or, with
  // `isSeparate`, the two are kept apart. Example: in the form of "Home", its name untouched,
  // giving the address to the entry "Office" passes an empty name instead of "Home"; a newly typed
  // name is passed on.
  const saveDespite = (details: { known?: DesktopHost; isLost?: boolean; isSeparate?: boolean }) => {
    // The name of the entry that is changed here is none for another one.
    const name = details.known === host || label !== host?.label ? label : ''
    void run((isWanted) => saveServerByAddress(address, name, isWanted, { ...details, token: token.trim() }))
  }
  const state = result && describeProbe(t, result)
  return (
    <form className="flex flex-col gap-3" data-unsaved={isChanged} onSubmit={save}>
      <label htmlFor={`${id}-address`} className="flex flex-col gap-1 text-meta text-muted-foreground">
        {t('onboarding.remoteConnection.field.serverAddress')}
        <Input
          id={`${id}-address`}
          dir="ltr"
          inputMode="url"
          autoFocus
          readOnly={isBusy}
          placeholder={t('onboarding.remoteConnection.field.serverAddressPlaceholder')}
          value={address}
          onChange={({ target }) => {
            setAddress(target.value)
            // An answer holds for the address that it was got for. Changes of the name or the
            // token leave it standing.
            forgetAnswer()
          }}
        />
      </label>
      {!isLink && (
        <label htmlFor={`${id}-name`} className="flex flex-col gap-1 text-meta text-muted-foreground">
          {t('onboarding.remoteConnection.field.nameOptional')}
          <Input
            id={`${id}-name`}
            readOnly={isBusy}
            placeholder={t('onboarding.remoteConnection.field.namePlaceholder')}
            value={label}
            onChange={({ target }) => setLabel(target.value)}
          />
        </label>
      )}
      {!isLink && (
        <label htmlFor={`${id}-token`} className="flex flex-col gap-1 text-meta text-muted-foreground">
          {t('onboarding.remoteConnection.field.tokenOptional')}
          <SecretField
            id={`${id}-token`}
            readOnly={isBusy}
            placeholder={host?.clientToken ? t('onboarding.remoteConnection.field.tokenKept') : undefined}
            value={token}
            onChange={({ target }) => setToken(target.value)}
          />
        </label>
      )}
      <div role="status" className="empty:hidden">
        {state && (
          <p className="flex items-center gap-2 text-ui">
            <StatusDot tone={state.tone} />
            {state.text}
          </p>
        )}
        {result && advice[result.status] && (
          <p className="text-meta text-pretty text-muted-foreground">{t(`onboarding.remoteConnection.advice.${advice[result.status]!}`)}</p>
        )}
      </div>
      {problem && (
        <p role="alert" className="text-ui text-error wrap-anywhere">
          {problem}
        </p>
      )}
      {double && (
        <div className="flex flex-wrap gap-2">
          {!double.isThere && (
            <Button variant="outline" size="sm" disabled={isBusy} onClick={() => saveDespite({ known: double.host })}>
              {t('onboarding.remoteConnection.double.changeAddress')}
            </Button>
          )}
          <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => saveDespite({ known: host, isLost, isSeparate: true })}>
            {t('onboarding.remoteConnection.double.saveSeparately')}
          </Button>
        </div>
      )}
      <div className="flex flex-wrap justify-end gap-2">
        {onCancel && (
          <Button variant="ghost" onClick={onCancel}>
            {t('settings.common.actions.cancel')}
          </Button>
        )}
        {!isLink && (
          <Button
            variant="outline"
            disabled={isBusy || !parsed}
            onClick={() => void run(() => probeAddress(parsed?.persistedUrl ?? '', token.trim()))}
          >
            {t('onboarding.remoteConnection.actions.testConnection')}
          </Button>
        )}
        <Button type="submit" disabled={isBusy || !address.trim()}>
          {isBusy ? t('onboarding.remoteConnection.actions.testing') : submitLabel}
        </Button>
      </div>
    </form>
  )
}

/** What to try next. */
const advice: Partial<Record<HostStatus, 'unreachable' | 'address' | 'password'>> = {
  unreachable: 'unreachable',
  'wrong-service': 'address',
  auth: 'password',
}
