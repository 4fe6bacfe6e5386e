import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { captureRuntime } from '../../runtime/runtime-guard'
import { SessionAuthState } from '../../runtime/session-auth-store'
import { toast } from '../../ui/toast'
import { describeClient, enterServer, keepClientToken } from './enter-server'
import {
  arePasskeysSupported,
  cancelPasskeyCeremony,
  defaultPasskeyStatus,
  isPasskeyCeremonyCancelled,
  readPasskeyStatus,
  registerPasskey,
  signInWithPasskey,
} from '../../runtime/sign-in/passkeys'
import { explainFailure } from '../../sessions/describe-failure'

/** What the person waits for: the server's answer, or the browser's question about a passkey. */
type Step = 'password' | 'passkey' | 'registration' | null

/** Signing in, by password or passkey. Whatever began before the last press no longer counts. */
export function useSignIn({ trustDevice, onLimited }: { trustDevice: boolean; onLimited: (retryAfter: number) => void }) {
  const { t } = useI18n()
  const [step, setStep] = useState<Step>(null)
  const [error, setError] = useState<string | null>(null)
  const [status, setStatus] = useState(defaultPasskeyStatus)
  const attempt = useRef(0)
  const isRegistering = useRef(false)
  const areSupported = arePasskeysSupported()

  useEffect(() => {
    readPasskeyStatus().then(setStatus, () => {})
    return () => {
      attempt.current += 1
      // The window may notice by itself that the password was right. The browser goes on asking.
      if (!isRegistering.current) cancelPasskeyCeremony()
    }
  }, [])

  const begin = (next: Step) => {
    cancelPasskeyCeremony()
    const own = (attempt.current += 1)
    const runtime = captureRuntime()
    setStep(next)
    setError(null)
    return () => own === attempt.current && runtime.isCurrent()
  }
  const end = (problem: string | null = null) => {
    setStep(null)
    setError(problem)
  }
  const finish = () => {
    setStep(null)
    SessionAuthState.getState().markAuthenticated()
  }

  /** Answers whether the server let the person in. */
  const enter = async (password: string, isCurrent: () => boolean): Promise<boolean> => {
    const answer = await enterServer(password, trustDevice)
    if (!isCurrent()) return false
    if (answer.kind === 'signed-in') return true
    if (answer.kind === 'limited') onLimited(answer.retryAfter)
    end(answer.kind === 'limited' ? null : t(problems[answer.kind]))
    return false
  }

  const submit = async (password: string) => {
    if (password === '') return
    if (await enter(password, begin('password'))) finish()
  }

  const addPasskey = async (password: string) => {
    if (password === '') return end(t('sessionAuth.error.enterPasswordForPasskey'))
    const isCurrent = begin('password')
    if (!(await enter(password, isCurrent))) return
    setStep('registration')
    isRegistering.current = true
    try {
      await registerPasskey()
      toast.success(t('sessionAuth.toast.passkeyAdded'))
    } catch (failure) {
      if (isPasskeyCeremonyCancelled(failure)) toast.message(t('sessionAuth.toast.passkeySetupCanceled'))
      else toast.failure(t('sessionAuth.error.passkeySetupFailed'), failure)
    }
    isRegistering.current = false
    // The password was right, whatever became of the passkey.
    finish()
  }

  const usePasskey = async () => {
    const isCurrent = begin('passkey')
    try {
      const given = await signInWithPasskey({ trustDevice, ...describeClient() })
      if (isCurrent()) await keepClientToken(given)
      if (isCurrent()) finish()
    } catch (failure) {
      if (!isCurrent()) return
      if (isPasskeyCeremonyCancelled(failure)) end()
      else end(explainFailure(failure, t('sessionAuth.error.passkeySignInCanceled')))
    }
  }

  const cancel = () => {
    if (step !== 'registration') attempt.current += 1
    cancelPasskeyCeremony()
    if (step !== 'registration') end()
  }

  // The browser uses a passkey only on pages of the name that it was made for, and this page may come from another server.
  const areUsable = areSupported && status.enabled && status.rpID === location.hostname
  const passkeys = { areSupported, canSignIn: areUsable && status.hasPasskeys, canAdd: areUsable }
  return { step, error, clearError: () => setError(null), passkeys, submit, usePasskey, addPasskey, cancel }
}

const problems = {
  refused: 'sessionAuth.error.incorrectPassword',
  failed: 'sessionAuth.error.unexpectedResponse',
  unreachable: 'sessionAuth.error.networkRetry',
} as const
