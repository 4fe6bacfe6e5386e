/*
 * Offers the command that installs OpenCode and a button that has the server run it. begin asks
 * first and hands over to follow, which waits for install, refreshes the configuration and then
 * calls onInstalled. While follow runs, an effect polls the server for progress, apart from the
 * long POST. One path serves it all: a plain call reads the state, POST installs or joins, DELETE
 * calls off. An installation found on mounting is followed without the question.
 */
import { useCallback, useEffect, useState } from 'react'
import { z } from 'zod'
import { refreshConfigurationAfterRestart } from '../../../config/opencode/reload-configuration'
import { mayRestartOpenCode } from '../../../config/opencode/restart-opencode'
import {
  openCodeInstallation,
  type OpenCodeInstallation,
  openCodeInstallCalledOff,
  openCodeInstallCommand,
  openCodeInstallFailures,
  openCodeInstallPath,
} from '../../../contract/opencode'
import { useI18n } from '../../../i18n/i18n-provider'
import type { Translate } from '../../../i18n/translate'
import { pause } from '../../../lib/pause'
import { callServer, ServerCallError } from '../../../runtime/call-server'
import { captureRuntime } from '../../../runtime/runtime-guard'
import { explainFailure } from '../../../sessions/describe-failure'
import { Button } from '../../../ui/button'
import { CommandLine } from '../../../ui/command-line'
import { Spinner } from '../../../ui/spinner'
import { InstallationLink } from './installation-link'

const readState = () => callServer(openCodeInstallPath, openCodeInstallation)
const callOff = () => callServer(openCodeInstallPath, z.null(), { method: 'DELETE' })
const period = 1_000

/** A window that asks during an installation waits for the same one. A proxy may cut off an answer that takes minutes. */
async function install(): Promise<void> {
  // Taken before the first call, so that a later round can check whether the runtime is still the
  // one the installation began on.
  const runtime = captureRuntime()
  for (;;) {
    try {
      return void (await callServer(openCodeInstallPath, z.null(), { method: 'POST' }))
    } catch (error) {
      runtime.assertCurrent()
      // A ServerCallError with a message is the server's own answer and final. Without one, the
      // connection may just have been cut: if the state still shows an installation, wait a second
      // and POST again to join it; if it is null or cannot be read, the caught error goes out.
      const isRefused = error instanceof ServerCallError && error.message !== ''
      if (isRefused || !(await readState().catch(() => null))) throw error
      await pause(period)
    }
  }
}

function explain(error: unknown, t: Translate): string | null {
  const { code } = error instanceof ServerCallError ? error : {}
  // Calling off is a wish, made here or in another window, so no problem is shown.
  if (code === openCodeInstallCalledOff) return null
  // Codes from the shared list have a text of their own; another code, or none, gets the general
  // sentence with the reason.
  const known = openCodeInstallFailures.find((name) => name === code)
  return known
    ? t(`opencodeCompatibility.failed.${known}`)
    : t('opencodeCompatibility.failed', { reason: explainFailure(error, '') }).trim()
}

/** The command that brings OpenCode, and a button that has the server do it. */
export function InstallOpenCode({ onInstalled, canInstall = true }: { onInstalled: () => void; canInstall?: boolean }) {
  const { t } = useI18n()
  const [isRunning, setRunning] = useState(false)
  const [state, setState] = useState<OpenCodeInstallation>(null)
  const [problem, setProblem] = useState<string | null>(null)

  // The refresh comes before onInstalled, so the parent hears of it after the configuration was
  // refreshed; if the refresh fails, the parent is not told and the problem shows. Both outcomes
  // are dropped when the runtime has changed meanwhile. Clearing the state at the end keeps old
  // progress out of the next run.
  const follow = useCallback(async () => {
    const runtime = captureRuntime()
    setRunning(true)
    setProblem(null)
    try {
      await install()
      await refreshConfigurationAfterRestart({ mode: 'projects' })
      if (runtime.isCurrent()) onInstalled()
    } catch (error) {
      if (runtime.isCurrent()) setProblem(explain(error, t))
    }
    setRunning(false)
    setState(null)
  }, [onInstalled, t])

  // The installation may have been begun in another window, or before a reload.
  useEffect(() => {
    if (canInstall)
      void readState().then(
        (found) => found && follow(),
        () => {},
      )
    // Looked at once.
    // oxlint-disable-next-line react-hooks/exhaustive-deps
  }, [])
  useEffect(() => {
    if (!isRunning) return
    // A failed look keeps the last progress; success or failure of the installation is decided by
    // the POST alone.
    const timer = setInterval(() => void readState().then(setState, () => {}), period)
    return () => clearInterval(timer)
  }, [isRunning])

  const begin = async () => {
    if (await mayRestartOpenCode(t)) await follow()
  }
  // The step goes first: 'start' wins over a count of megabytes, and it also takes away the button
  // that calls off. Otherwise 12 megabytes give 'received', while 0, or no state yet, gives
  // 'installing'.
  const progress = state?.step === 'start' ? 'starting' : state?.megabytes ? 'received' : 'installing'
  return (
    <div className="flex w-full flex-col gap-2">
      <CommandLine command={openCodeInstallCommand} />
      <div className="flex min-h-8 flex-wrap items-center gap-x-3 gap-y-2">
        {isRunning ? (
          <>
            <span role="status" className="flex items-center gap-2 text-ui">
              <Spinner className="size-3.5" />
              {t(`opencodeCompatibility.${progress}`, { megabytes: state?.megabytes ?? 0 })}
            </span>
            {state?.step !== 'start' && (
              <Button variant="outline" size="sm" onClick={() => void callOff().catch(() => {})}>
                {t('opencodeCompatibility.callOff')}
              </Button>
            )}
          </>
        ) : (
          <>
            {canInstall && (
              <Button variant="outline" onClick={() => void begin()}>
                {t('opencodeCompatibility.install')}
              </Button>
            )}
            <InstallationLink />
          </>
        )}
      </div>
      {problem && (
        <p role="alert" className="text-ui text-error wrap-anywhere">
          {problem}
        </p>
      )}
    </div>
  )
}
