/*
 * Lists the ways to sign in to an integration and runs at most one attempt from this list at a
 * time. The attempt lives in the sign-in store under a key made of integration and directory, so
 * this component reads it there and passes its phase to the row whose method started it. A row
 * gathers answers first if its method asks any, then starts, and from there on draws what the
 * phase says. Cancelling goes to the store by the same key.
 */
import { type FormEvent, useEffect, useEffectEvent, useState } from 'react'
import type { SignInMethod } from '../../../../config/models/accounts/integrations'
import { cancelSignIn, signInKey, type SignInPhase, startSignIn, useSignInStore } from '../../../../config/models/accounts/sign-ins'
import { useI18n } from '../../../../i18n/i18n-provider'
import { Button } from '../../../../ui/button'
import { Spinner } from '../../../../ui/spinner'
import { MethodFields, useMethodForm } from './method-form'
import { ProviderWords } from './provider-words'
import { SignInAttempt } from './sign-in-attempt'

type IntegrationSignInProps = {
  integrationID: string
  name: string
  methods: readonly SignInMethod[]
  /** Left out: the active folder. */
  directory?: string | null
  /** Also when the page is gone by then. */
  onConnected: () => unknown
  /** Once, where there is nothing to choose or to fill in. */
  startsByItself?: boolean
}

/** A row for each way to sign in. One that is under way shows what there is to do. */
export function IntegrationSignIn({
  integrationID,
  name,
  methods,
  directory,
  onConnected,
  startsByItself = false,
}: IntegrationSignInProps) {
  // The same integration in another directory has a key, and so an attempt, of its own.
  const signInId = signInKey(integrationID, directory)
  const signIn = useSignInStore((state) => state[signInId])
  // A failed attempt stays in the store for its message but blocks nobody, so the user may retry
  // it or pick another method.
  const isBusy = signIn !== undefined && signIn.phase.kind !== 'failed'
  const start = (method: SignInMethod, answer?: Parameters<typeof startSignIn>[0]['answer']) => {
    void startSignIn({ integrationID, name, method, answer, directory, onConnected })
  }
  // An effect event sees the current methods and key without making them dependencies, so a new
  // methods array does not set off another start. The store is read at the moment of the call, and
  // an entry of whatever phase holds the start back: a failed attempt is not repeated unasked.
  const begin = useEffectEvent(() => {
    const [only, ...others] = methods
    if (only && others.length === 0 && !hasQuestions(only) && !useSignInStore.getState()[signInId]) start(only)
  })
  useEffect(() => {
    if (startsByItself) begin()
  }, [startsByItself])
  return methods.map((method) => (
    <MethodRow
      key={method.id}
      method={method}
      phase={signIn?.methodID === method.id ? signIn.phase : null}
      isBlocked={isBusy}
      onStart={(answer) => start(method, answer)}
      onCancel={() => void cancelSignIn(signInId)}
      signInId={signInId}
    />
  ))
}

/**
 * A command has no form to read, hence undefined, which useMethodForm takes as no fields.
 */
const fieldsOf = (method: SignInMethod) => (method.type === 'command' ? undefined : method.form)
/**
 * Fields of type external do not count as questions. A form of just those starts at once, while
 * one external and one string field open the form first.
 */
const hasQuestions = (method: SignInMethod) => fieldsOf(method)?.some(({ type }) => type !== 'external') ?? false

type MethodRowProps = {
  signInId: string
  method: SignInMethod
  /**
   * Null when nothing has been started, and also when the attempt belongs to another row.
   */
  phase: SignInPhase | null
  /**
   * True for each row while an attempt runs, the running one included, though that one shows
   * Cancel in place of the disabled button.
   */
  isBlocked: boolean
  onStart: (answer: Parameters<typeof startSignIn>[0]['answer']) => void
  onCancel: () => void
}

function MethodRow({ signInId, method, phase, isBlocked, onStart, onCancel }: MethodRowProps) {
  const { t } = useI18n()
  const [isAsking, setAsking] = useState(false)
  const fields = fieldsOf(method)
  // Kept in the row and not in the form element, so answers outlive closing the questions and are
  // still there when a failed attempt is tried again.
  const form = useMethodForm(fields)
  const label = method.label || method.id
  // With nothing to ask there is no answer either, so the start gets undefined.
  const start = () => (hasQuestions(method) ? setAsking(true) : onStart(undefined))
  const submit = (event: FormEvent) => {
    event.preventDefault()
    const answer = form.readAnswer()
    // Null means a field is missing or wrong. The form stays open, now with its errors showing.
    if (answer === null) return
    // Closed before the start, so that a later failure brings back the button to try again and not
    // the open questions.
    setAsking(false)
    onStart(answer)
  }
  // Failed counts as not running: the row then offers another try beside the message.
  const isRunning = phase !== null && phase.kind !== 'failed'
  return (
    <div className="flex flex-col gap-3 px-3.5 py-2.5">
      <div className="flex min-h-7 items-center justify-between gap-6">
        <span className="flex min-w-0 flex-col gap-0.5">
          <bdi className="text-ui font-medium">{label}</bdi>
          {method.type === 'command' && (
            <span className="text-meta wrap-anywhere text-muted-foreground">
              {t('settings.providers.page.auth.command.description')}{' '}
              <code dir="ltr" className="font-mono text-code">
                {method.command.join(' ')}
              </code>
            </span>
          )}
        </span>
        {!isRunning && !isAsking && (
          <Button
            variant="outline"
            size="sm"
            className="pointer-coarse:h-touch"
            aria-label={t('settings.providers.page.actions.connectAria', { method: label })}
            disabled={isBlocked}
            onClick={start}
          >
            {t(phase ? 'common.tryAgain' : 'settings.providers.page.actions.connect')}
          </Button>
        )}
        {isRunning && (
          <Button variant="ghost" size="sm" className="pointer-coarse:h-touch" onClick={onCancel}>
            {t('settings.providers.page.actions.cancel')}
          </Button>
        )}
      </div>
      {isAsking && !isRunning && (
        <form className="flex flex-col gap-3" onSubmit={submit}>
          <MethodFields form={form} />
          <span className="flex justify-end gap-2">
            <Button variant="ghost" size="sm" onClick={() => setAsking(false)}>
              {t('settings.providers.page.actions.cancel')}
            </Button>
            <Button type="submit" size="sm">
              {t('settings.providers.page.actions.continue')}
            </Button>
          </span>
        </form>
      )}
      {phase?.kind === 'connecting' && (
        <p role="status" className="flex items-center gap-2 text-ui text-muted-foreground">
          <Spinner className="size-3.5" />
          {t(
            method.type === 'external' ? 'settings.providers.page.auth.external.connecting' : 'settings.providers.page.auth.oauth.starting',
          )}
        </p>
      )}
      {phase && 'attempt' in phase && <SignInAttempt signInId={signInId} method={method} phase={phase} />}
      {phase?.kind === 'failed' && <ProviderWords tone="error" title={phase.message} />}
    </div>
  )
}
