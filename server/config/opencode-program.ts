/*
 * Tells which OpenCode program is at work, restarts it, and installs one. A reload and a finished
 * installation take the same way: chooseProgram tries the wanted program and stores it in the
 * settings, then restartAgent runs. This order matters, because a program that fails its trial
 * throws before the one at work is stopped. An OpenCode at an address of its own is not restarted
 * here, and a program fixed by the environment can't be exchanged.
 */
import { homedir } from 'node:os'
import { join } from 'node:path'
import { reloadRequest, type ConfigWriteAnswer, type OpenCodeResolution } from '../../src/contract/config'
import { openCodeInstallPath } from '../../src/contract/opencode'
import { readSetting } from '../../src/contract/settings'
import { fileCall } from '../files/file-failures'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { canInstallOpenCode, OpenCodeInstaller } from '../opencode/install/install-opencode'
import { findInstalledOpenCode } from '../opencode/process/installed-opencode'
import { restartAgent } from '../opencode/process/restart-agent'
import { tryOpenCode } from '../opencode/process/try-opencode'
import type { Room, Services } from '../services'

/** Which OpenCode is at work, and its new start. */
export const openCodeProgramRoom: Room = ({ http }, services) => {
  const { environment, openCode, settings } = services

  http.get('/api/config/opencode-resolution', async () => {
    // Before a first launch there are no diagnostics, and binary and args are undefined.
    const { binary, args } = openCode.state().history?.lastOpenCodeLaunchDiagnostics ?? {}
    const isForeign = environment.openCodeUrl !== null
    // An address decides the source first, then a fixed program. After these, a launched binary
    // means "settings", and none means "demonstration".
    return answerJson({
      configured: environment.fixedProgram?.binary ?? readSetting(settings.read(), 'opencodeBinary'),
      source: isForeign ? 'address' : (environment.fixedProgram?.source ?? (binary ? 'settings' : 'demonstration')),
      ...(binary && { resolved: binary, launchArgs: args }),
      detectedNow: (await findInstalledOpenCode()) ?? undefined,
      example: join(homedir(), '.opencode', 'bin', process.platform === 'win32' ? 'opencode.exe' : 'opencode'),
    } satisfies OpenCodeResolution)
  })

  http.post(
    '/api/config/reload',
    fileCall(async (context) => {
      // An OpenCode at an address of its own was started by somebody else.
      if (environment.openCodeUrl !== null) {
        const message = 'Restart your connected OpenCode server to apply the changes.'
        return answerJson({ requiresManualRestart: true, message } satisfies ConfigWriteAnswer)
      }
      const { opencodeBinary } = await readBody(context.req.raw, reloadRequest)
      await chooseProgram(services, opencodeBinary)
      await restartAgent(services)
      return answerJson({ requiresReload: true } satisfies ConfigWriteAnswer)
    }),
  )

  // The installer calls this with the new program. A start that takes too long is thrown back to
  // it as a failure.
  const installer = new OpenCodeInstaller(environment.dataDirectory, async (program) => {
    await chooseProgram(services, program)
    await restartAgent(services)
    if (!(await openCode.waitUntilReady(longestStart))) throw new HttpFailure(504, 'The installed OpenCode did not start in time.')
  })
  http.get(openCodeInstallPath, async () => answerJson(await installer.state()))
  http.post(
    openCodeInstallPath,
    fileCall(async () => {
      if (!canInstallOpenCode(environment)) throw new HttpFailure(501, 'Which OpenCode runs here can’t be changed from here.')
      const atWork = openCode.state().history?.lastOpenCodeLaunchDiagnostics?.binary ?? ''
      await installer.install([atWork, readSetting(settings.read(), 'opencodeBinary')])
      return new Response(null, { status: 204 })
    }),
  )
  http.delete(openCodeInstallPath, async () => {
    await installer.callOff()
    return new Response(null, { status: 204 })
  })
}

/**
 * It may stand below its use, since the callback reads it only when an installation calls it.
 */
const longestStart = 30_000

/** A program that can't be used must not take the place of the one at work, neither now nor at the next start of this server. */
async function chooseProgram(services: Services, wanted?: string): Promise<void> {
  const { environment, openCode, settings } = services
  if (environment.fixedProgram) {
    // With a fixed program a plain restart is still allowed; naming any program, even the same
    // one, is refused.
    if (wanted === undefined) return
    throw new HttpFailure(403, 'Which OpenCode runs here can’t be changed in the settings.')
  }
  const stored = readSetting(settings.read(), 'opencodeBinary')
  const chosen = wanted ?? stored
  const atWork = openCode.state().history?.lastOpenCodeLaunchDiagnostics?.binary ?? ''
  try {
    // The program at work has shown that it runs, so it is not tried again.
    if (chosen && chosen !== atWork) await tryOpenCode(services, chosen)
  } catch (error) {
    // If the stored program itself fails, the setting goes back to the one at work. If a newly
    // wanted one fails, the setting was not changed yet and stays.
    if (stored === chosen) await settings.change({ opencodeBinary: atWork })
    throw error
  }
  // Stored only after the trial, and only if it differs from what is there.
  if (chosen !== stored) await settings.change({ opencodeBinary: chosen })
}
