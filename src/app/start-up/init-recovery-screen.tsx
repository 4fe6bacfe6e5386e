/*
 * Shows the stored failure at once while two probes ask for the server's diagnostics and for an
 * outdated version. An outdated version replaces the whole explanation; otherwise diagnostics go
 * before the stored failure, in the sentence and in the details. The retry itself belongs to the
 * parent, which says through isRetrying when the button has to rest.
 */
import { useEffect, useState } from 'react'
import { type InitFailure, useConfigStore } from '../../config/config-store'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { captureRuntime } from '../../runtime/runtime-guard'
import { AnimatedLogo } from '../../ui/icons/animated-logo'
import { Button } from '../../ui/button'
import { findOutdatedServer } from './server-outdated'
import { ServerOutdatedScreen } from './server-outdated-screen'
import { fetchStartupDiagnostics, type StartupDiagnostics } from './startup-diagnostics'

const longestProbe = 5000

type Props = { onRetry(): void; isRetrying: boolean }

/** The window has tried long enough: says what is wrong, and goes on as soon as the server does. */
export function InitRecoveryScreen({ onRetry, isRetrying }: Props) {
  const { t } = useI18n()
  const failure = useConfigStore((state) => state.lastInitFailure)
  // Both probes are functions from modules and keep their identity. One written inline here would
  // be new at each render, and useProbe would ask again.
  const diagnostics = useProbe(fetchStartupDiagnostics)
  const outdatedVersion = useProbe(findOutdatedServer)
  const retry = (
    <Button variant={outdatedVersion ? 'outline' : 'default'} className="mt-3" disabled={isRetrying} onClick={onRetry}>
      {t(isRetrying ? 'startup.initRecovery.retrying' : 'startup.initRecovery.retry')}
    </Button>
  )
  return (
    <div className="h-dvh overflow-y-auto bg-background">
      <main className="mx-auto flex min-h-full max-w-116 flex-col items-start justify-center gap-2 px-6 pt-8 pb-[12vh] wrap-anywhere">
        <AnimatedLogo width={40} height={40} className="mb-2 -ms-1.5" />
        {outdatedVersion ? (
          <>
            <ServerOutdatedScreen version={outdatedVersion} />
            {retry}
          </>
        ) : (
          <>
            <h1 className="text-title font-semibold tracking-tight">{t('startup.initRecovery.title')}</h1>
            <p className="text-muted-foreground">{t(describeFailure(diagnostics, failure))}</p>
            {retry}
            <FailureDetails diagnostics={diagnostics} failure={failure} />
          </>
        )}
      </main>
    </div>
  )
}

/**
 * From the most telling to the least: diagnostics with an error, diagnostics without one, then the
 * step that failed. With neither diagnostics nor a failure the key ends in 'serverUnreachable'.
 */
function describeFailure(diagnostics: StartupDiagnostics | null, failure: InitFailure | null): TranslationKey {
  if (diagnostics?.error) return 'startup.initRecovery.openCodeFailed'
  if (diagnostics) return 'startup.initRecovery.openCodeUnavailable'
  return `startup.initRecovery.${failure?.step ?? 'serverUnreachable'}`
}

function FailureDetails({ diagnostics, failure }: { diagnostics: StartupDiagnostics | null; failure: InitFailure | null }) {
  const { t } = useI18n()
  // Diagnostics replace the last error instead of joining it.
  const facts = diagnostics
    ? [
        { name: t('startup.initRecovery.binary'), value: diagnostics.binary, isError: false },
        { name: t('startup.initRecovery.error'), value: diagnostics.error, isError: true },
      ]
    : [{ name: t('startup.initRecovery.lastError'), value: failure?.message, isError: false }]
  // A binary without an error leaves one row; with no value at all the box is left out.
  const shown = facts.filter(({ value }) => value)
  if (shown.length === 0) return null
  return (
    <dl aria-live="polite" className="mt-5 w-full divide-y rounded-xl border bg-muted">
      {shown.map(({ name, value, isError }) => (
        <div key={name} className="px-3.5 py-2.5">
          <dt className="text-meta text-muted-foreground">{name}</dt>
          <dd className={isError ? 'text-error' : undefined}>
            <pre dir="ltr" className="mt-0.5 max-h-60 overflow-y-auto font-mono text-code whitespace-pre-wrap">{value}</pre>
          </dd>
        </div>
      ))}
    </dl>
  )
}

/** Asks the server once. Null until it answers, and when it doesn't in time. */
function useProbe<Result>(probe: (signal: AbortSignal) => Promise<Result | null>): Result | null {
  const [result, setResult] = useState<Result | null>(null)
  useEffect(() => {
    // Taken before the request, so that an answer is dropped if the runtime has changed meanwhile.
    const runtime = captureRuntime()
    const stopped = new AbortController()
    // After five seconds an answer is dropped even if the probe doesn't heed the signal. A result
    // that came earlier stays, as aborting doesn't clear it.
    const timer = setTimeout(() => stopped.abort(), longestProbe)
    probe(stopped.signal).then(
      (answer) => !stopped.signal.aborted && runtime.isCurrent() && setResult(answer),
      () => {},
    )
    // Unmounting and a change of probe abort too, so no late answer sets the state.
    return () => {
      clearTimeout(timer)
      stopped.abort()
    }
  }, [probe])
  return result
}
