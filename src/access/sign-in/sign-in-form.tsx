/*
 * Shows the sign-in form for one server: a password field, with passkey buttons where the browser
 * and the server allow them. The form keeps what is typed and which password was last sent, while
 * useSignIn keeps the step, the error and the passkey state and talks to the server. A press goes
 * out through the hook and comes back as a changed step or error, which decides what is disabled,
 * what turns into a cancel button and what the alert says.
 */
import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { Spinner } from '../../ui/spinner'
import { needsToken } from './enter-server'
import { isDeviceTrusted, rememberTrust } from './trusted-device'
import { useSignIn } from './use-sign-in'

const errorId = 'mv-ui-auth-error'

/** `onLimited`: too many wrong passwords; the server takes none for so many seconds. */
export function SignInForm({ server, onLimited }: { server: string; onLimited: (retryAfter: number) => void }) {
  const { t } = useI18n()
  const field = useRef<HTMLInputElement>(null)
  const [password, setPassword] = useState('')
  // Passed as a function, so localStorage is read when the form mounts and not again on each
  // keystroke.
  const [trustDevice, setTrustDevice] = useState(isDeviceTrusted)
  const { step, error, clearError, passkeys, submit, usePasskey, addPasskey, cancel } = useSignIn({ trustDevice, onLimited })
  // Adding a passkey goes through this step too, because the password is checked first. While the
  // browser asks about a passkey the form isn't busy: sending a password then cancels that
  // question.
  const isBusy = step === 'password'
  const [sent, setSent] = useState('')
  /** Whoever sees the mistake at once types anew while the server still looks at it. */
  const isBeingChecked = isBusy && password === sent

  // Selects the wrong password so that the next key replaces it, but only if the field still holds
  // what was sent. If "abc" was refused while "abd" is already typed, the new text is left alone.
  // The ref gives the text of this moment without making the effect depend on each keystroke.
  useEffect(() => {
    if (error !== null && field.current?.value === sent) field.current.select()
  }, [error, sent])
  const send = (how: typeof submit) => {
    setSent(password)
    void how(password)
  }
  return (
    <form
      onSubmit={(event) => {
        event.preventDefault()
        // The same password isn't sent twice while it is being checked. A changed one goes out at
        // once, and the hook then ignores the answer to the earlier one.
        if (!isBeingChecked) send(submit)
      }}
      className="flex flex-col gap-3"
    >
      {passkeys.canSignIn && (
        <>
          <Button className="w-full" disabled={isBusy || step === 'registration'} onClick={step === 'passkey' ? cancel : usePasskey}>
            <Icon name="fingerprint" />
            {t(step === 'passkey' ? 'sessionAuth.actions.cancelPasskey' : 'sessionAuth.actions.usePasskey')}
          </Button>
          <p
            aria-hidden="true"
            className="flex items-center gap-3 text-meta text-muted-foreground before:h-px before:grow before:bg-border after:h-px after:grow after:bg-border"
          >
            {t('sessionAuth.separator')}
          </p>
        </>
      )}
      {/* Password managers keep one password for each name. */}
      <input type="text" name="username" autoComplete="username" value={server} readOnly hidden />
      <div className="flex gap-2">
        <Input
          ref={field}
          id="morvalen-ui-password"
          type="password"
          name="password"
          autoComplete="current-password"
          autoFocus
          aria-label={t('sessionAuth.password.label')}
          placeholder={t('sessionAuth.password.placeholder')}
          aria-invalid={error !== null}
          aria-describedby={error === null ? undefined : errorId}
          value={password}
          onChange={({ target }) => {
            setPassword(target.value)
            clearError()
          }}
        />
        <Button
          type="submit"
          size="icon"
          variant={passkeys.canSignIn ? 'secondary' : 'default'}
          className="size-8 pointer-coarse:size-touch"
          disabled={password === '' || isBeingChecked}
          aria-label={t(isBeingChecked ? 'sessionAuth.actions.unlockingAria' : 'sessionAuth.actions.unlockAria')}
        >
          {isBeingChecked ? <Spinner className="size-4" /> : <Icon name="arrow-right" />}
        </Button>
      </div>
      {error !== null && (
        <p id={errorId} role="alert" className="text-ui text-error">
          {error}
        </p>
      )}
      {/* A token lasts until somebody takes it back. */}
      {!needsToken() && (
        <label className="flex min-h-7 items-center gap-2 text-ui pointer-coarse:min-h-touch">
          <Checkbox
            checked={trustDevice}
            ariaLabel={t('sessionAuth.actions.trustDeviceAria')}
            onChange={(isTrusted) => {
              // The state serves the sign-in that comes next; the stored value only presets the
              // box when the form mounts again.
              setTrustDevice(isTrusted)
              rememberTrust(isTrusted)
            }}
          />
          {t('sessionAuth.actions.trustDevice')}
        </label>
      )}
      {/* Its place is kept: the server says later whether it takes passkeys. */}
      {passkeys.areSupported && (
        <Button
          variant="ghost"
          className={passkeys.canAdd ? 'w-full' : 'invisible'}
          disabled={isBusy}
          onClick={step === 'registration' ? cancel : () => send(addPasskey)}
        >
          {t(step === 'registration' ? 'sessionAuth.actions.cancelPasskeySetup' : 'sessionAuth.actions.addPasskey')}
        </Button>
      )}
    </form>
  )
}
