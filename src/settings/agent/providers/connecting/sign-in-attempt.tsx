/*
 * Shows a sign-in attempt that has already begun: its instructions, a device code if one is found
 * in them, its link, and a waiting line or a form for pasting something back. What is drawn
 * follows from the phase passed in, so a new phase from the parent is what moves this view on. The
 * single piece of state kept here for the sign-in itself is the text being typed into CodeForm,
 * which goes out through submitSignInCode under the sign-in's id.
 */
import { type FormEvent, useState } from 'react'
import type { SignInMethod } from '../../../../config/models/accounts/integrations'
import { type AttemptPhase, extractDeviceCode, submitSignInCode } from '../../../../config/models/accounts/sign-ins'
import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { openExternalLink } from '../../../../ui/external-link'
import { IconButton } from '../../../../ui/icon-button'
import { Input } from '../../../../ui/input'
import { selectText } from '../../../../ui/select-text'
import { Spinner } from '../../../../ui/spinner'
import { useCopyText } from '../../../../ui/use-copied'
import { showWhole } from '../show-whole'

/**
 * The phase must be one that carries an attempt, as the url, the instructions and the paste flag
 * are read from it without a check. The id names the sign-in that a pasted code belongs to.
 */
type SignInAttemptProps = { signInId: string; method: SignInMethod; phase: AttemptPhase }

/** What there is to do elsewhere, and what is waited for here. */
export function SignInAttempt({ signInId, method, phase }: SignInAttemptProps) {
  const { t } = useI18n()
  const { url, instructions } = phase.attempt
  // The code is drawn from the same instructions that are shown in full above it, so it appears
  // twice: once in its sentence, and once large, selectable and with a copy button.
  const deviceCode = extractDeviceCode(instructions)
  return (
    <div ref={showWhole} className="flex flex-col gap-3 rounded-md bg-background p-3">
      {instructions && (
        <p className="text-ui wrap-anywhere">
          <bdi>{instructions}</bdi>
        </p>
      )}
      {deviceCode && (
        <span className="flex items-center justify-center gap-2 rounded-md border border-border bg-elevated py-2 ps-9 pe-2">
          <input
            readOnly
            dir="ltr"
            aria-label={t('settings.providers.page.auth.oauth.deviceCodeLabel')}
            value={deviceCode}
            className="min-w-0 grow bg-transparent text-center font-mono text-[1.25rem] font-semibold tracking-widest outline-none"
            onFocus={selectText}
          />
          <CopyButton text={deviceCode} label={t('settings.providers.page.actions.copyCode')} />
        </span>
      )}
      {url && (
        <span className="flex items-center gap-1">
          <Input
            readOnly
            dir="ltr"
            inputSize="compact"
            aria-label={t('settings.providers.page.auth.oauth.linkLabel')}
            value={url}
            className="font-mono text-code"
          />
          <Button variant="outline" size="sm" onClick={() => void openExternalLink(url)}>
            {t('settings.providers.page.actions.open')}
          </Button>
          <CopyButton text={url} label={t('settings.providers.page.actions.copy')} />
        </span>
      )}
      {phase.kind === 'waiting' && (
        <div role="status" className="flex flex-col gap-0.5 text-ui">
          <p className="flex items-center gap-2">
            <Spinner className="size-3.5" />
            {t(`settings.providers.page.auth.${method.type === 'command' ? 'command' : 'oauth'}.waiting`)}
          </p>
          <p className="text-meta text-muted-foreground">{t('settings.providers.page.auth.oauth.waitingHint')}</p>
        </div>
      )}
      {(phase.kind === 'awaitingCode' || phase.attempt.paste) && <CodeForm signInId={signInId} phase={phase} />}
    </div>
  )
}

/**
 * A component of its own so that each button has its own copied state: copying the link leaves the
 * icon beside the device code as it was.
 */
function CopyButton({ text, label }: { text: string; label: string }) {
  const [isCopied, copy] = useCopyText()
  return <IconButton icon={isCopied ? 'check' : 'file-copy'} label={label} onClick={() => copy(text)} />
}

/**
 * Takes the whole phase, since kind chooses the wording while isSubmitting and problem report on
 * the last submit.
 */
type CodeFormProps = { signInId: string; phase: AttemptPhase }

/**
 * Shown while a code is awaited, and also beside the waiting line when the attempt allows pasting.
 * Progress and problems come in through the phase, so nothing is awaited here and the typed text
 * stays in the field after a submit, ready to be corrected.
 */
function CodeForm({ signInId, phase: { kind, isSubmitting, problem } }: CodeFormProps) {
  const { t } = useI18n()
  const [code, setCode] = useState('')
  const submit = (event: FormEvent) => {
    event.preventDefault()
    // Blank input is dropped silently, as the button is disabled for it anyway. Spaces around a
    // pasted code are cut, so " AB12 " is sent as "AB12".
    if (code.trim()) void submitSignInCode(signInId, code.trim())
  }
  // Tells the two uses apart: in the awaitingCode phase the texts ask for an authorization code,
  // in another phase with paste allowed they ask for the last address.
  const isCode = kind === 'awaitingCode'
  const label = t(
    isCode ? 'settings.providers.page.auth.pasteAuthorizationCodePlaceholder' : 'settings.providers.page.auth.oauth.lastAddress',
  )
  return (
    <form className="flex flex-col gap-2" onSubmit={submit}>
      <p className="text-ui text-muted-foreground">
        {t(isCode ? 'settings.providers.page.auth.oauth.codeHint' : 'settings.providers.page.auth.oauth.lastAddressHint')}
      </p>
      <span className="flex gap-2">
        <Input
          dir="ltr"
          aria-label={label}
          placeholder={label}
          value={code}
          aria-invalid={problem !== null}
          readOnly={isSubmitting}
          className="not-placeholder-shown:font-mono"
          onChange={(event) => setCode(event.target.value)}
        />
        <Button type="submit" disabled={isSubmitting || !code.trim()} className="pointer-coarse:h-touch">
          {t(isSubmitting ? 'settings.providers.page.actions.saving' : 'settings.providers.page.actions.complete')}
        </Button>
      </span>
      {problem && (
        <p role="alert" className="text-ui text-error wrap-anywhere">
          {problem}
        </p>
      )}
    </form>
  )
}
