/*
 * Draws the report on a failed start from three sources: the last failure in the config store and
 * two questions put to the server on mount. Each goes through `useProbe`, which gives null until
 * there is a usable answer, so the report is complete from the first render and becomes more exact
 * as answers arrive. An outdated server outranks the other explanations and replaces them, while
 * the buttons for retrying and for the full status stay.
 */
import { useEffect, useState } from 'react'
import { type InitFailure, useConfigStore } from '../../../config/config-store'
import { initializeApp } from '../../../config/loading/initialize-app'
import { useI18n } from '../../../i18n/i18n-provider'
import type { TranslationKey } from '../../../i18n/translate'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { useUIStore } from '../../../shell/ui-store'
import { Button } from '../../../ui/button'
import { OutdatedServer } from './outdated-server'
import { findOutdatedServer } from './find-outdated-server'
import { fetchStartupDiagnostics, type StartupDiagnostics } from './startup-diagnostics'

/**
 * In milliseconds, and for each probe on its own, since both start together.
 */
const longestProbe = 5000

/** The window has tried to start long enough: says what is wrong. It goes away as soon as the start has worked. */
export function StartFailure() {
  const { t } = useI18n()
  const failure = useConfigStore((state) => state.lastInitFailure)
  // `useProbe` has the function among its effect's dependencies. Both probes are module functions
  // with a fixed identity; an arrow function written here would abort and restart the question on
  // each render.
  const diagnostics = useProbe(fetchStartupDiagnostics)
  const outdatedVersion = useProbe(findOutdatedServer)
  const [isRetrying, setRetrying] = useState(false)
  const retry = async () => {
    setRetrying(true)
    await initializeApp()
    setRetrying(false)
  }
  return (
    <div className="flex max-h-[70dvh] min-w-0 grow flex-col items-start gap-2 overflow-y-auto wrap-anywhere">
      {outdatedVersion ? (
        <OutdatedServer version={outdatedVersion} />
      ) : (
        <>
          <h2 className="font-semibold">{t('startup.initRecovery.title')}</h2>
          <p className="text-muted-foreground">{t(describeFailure(diagnostics, failure))}</p>
          <FailureDetails diagnostics={diagnostics} failure={failure} />
        </>
      )}
      <div className="flex flex-wrap gap-2">
        <Button variant="secondary" size="sm" disabled={isRetrying} onClick={retry}>
          {t(isRetrying ? 'startup.initRecovery.retrying' : 'common.tryAgain')}
        </Button>
        <Button variant="ghost" size="sm" onClick={() => useUIStore.getState().setOpenCodeStatusDialogOpen(true)}>
          {t('startup.initRecovery.report')}
        </Button>
      </div>
    </div>
  )
}

/**
 * Goes from the most to the least exact: OpenCode's own error, then OpenCode being away without a
 * known reason, then the step at which the start failed. With neither diagnostics nor a failure
 * the key is `startup.initRecovery.serverUnreachable`. Null diagnostics can mean an open question,
 * a failed one, or a server that sees nothing wrong.
 */
function describeFailure(diagnostics: StartupDiagnostics | null, failure: InitFailure | null): TranslationKey {
  if (diagnostics?.error) return 'startup.initRecovery.openCodeFailed'
  if (diagnostics) return 'startup.initRecovery.openCodeUnavailable'
  return `startup.initRecovery.${failure?.step ?? 'serverUnreachable'}`
}

function FailureDetails({ diagnostics, failure }: { diagnostics: StartupDiagnostics | null; failure: InitFailure | null }) {
  const { t } = useI18n()
  // The stored failure message is shown only without diagnostics; once the server has answered
  // with some, they take its place.
  const facts = diagnostics
    ? [
        { name: t('startup.initRecovery.binary'), value: diagnostics.binary, isError: false },
        { name: t('startup.initRecovery.error'), value: diagnostics.error, isError: true },
      ]
    : [{ name: t('startup.initRecovery.lastError'), value: failure?.message, isError: false }]
  // Leaves out facts without a value: `{ error: null, binary: '/a' }` gives one row, for the
  // binary. When none is left, the bordered list isn't drawn at all.
  const shown = facts.filter(({ value }) => value)
  if (shown.length === 0) return null
  return (
    <dl aria-live="polite" className="w-full divide-y rounded-lg border bg-muted">
      {shown.map(({ name, value, isError }) => (
        <div key={name} className="px-2.5 py-1.5">
          <dt className="text-meta text-muted-foreground">{name}</dt>
          <dd className={isError ? 'text-error' : undefined}>
            <pre dir="ltr" className="mt-0.5 max-h-40 overflow-y-auto font-mono text-code whitespace-pre-wrap">
              {value}
            </pre>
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
    // Captured before the question goes out, so an answer from a runtime that is no longer current
    // is dropped.
    const runtime = captureRuntime()
    // One controller serves both the time limit and the cleanup. Checking `aborted` again before
    // setting the result also covers a probe that answers in spite of the abort.
    const stopped = new AbortController()
    const timer = setTimeout(() => stopped.abort(), longestProbe)
    // The empty second handler keeps a failed or aborted probe from becoming an unhandled
    // rejection; the result just stays null.
    probe(stopped.signal).then(
      (answer) => !stopped.signal.aborted && runtime.isCurrent() && setResult(answer),
      () => {},
    )
    return () => {
      clearTimeout(timer)
      stopped.abort()
    }
  }, [probe])
  return result
}
