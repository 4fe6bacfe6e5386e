import { z } from 'zod'
import { compareVersions, updateCheckSchema, type UpdateCheckResult } from '../../src/contract/updates'
import { describeMessages } from '../git/run/run-git'
import { answerJson } from '../http/answer-json'
import { HttpFailure } from '../http/failure'
import { tryShell } from '../processes/run-program'
import type { Room } from '../services'

const releaseSchema = updateCheckSchema
  .pick({ body: true, releaseUrl: true, downloadUrl: true, nextSuggestedCheckInSec: true })
  .extend({ version: z.string().regex(/^v?\d+\.\d+\.\d+/) })

/** What tells of the device goes to the feed only when the user allows it. */
const usageFields = ['installId', 'deviceClass', 'arch', 'platform', 'instanceMode']

const longestInstallation = 9 * 60_000
/** The answer has to be out before the server goes. */
const restartDelay = 500

/** Whether there is a newer Morvalen. Who runs the server names the feed of releases, and the command that installs one. */
export const updatesRoom: Room = ({ http }, services) => {
  const { updateFeedUrl, updateCommand, version, workingDirectory } = services.environment
  const startedAt = new Date().toISOString()
  let isInstalling = false
  /** Kept for windows that a proxy has cut off from the answer. */
  let lastFailure: string | undefined

  async function check(query: Record<string, string>): Promise<UpdateCheckResult> {
    const appType = query.appType ?? 'web'
    const currentVersion = appType === 'web' ? version : (query.currentVersion ?? 'unknown')
    const installation = updateCommand ? { updateCommand } : ({ installBlocked: 'manual-install' } as const)
    const known = { available: false, currentVersion, ...(appType === 'web' && installation) }
    if (!updateFeedUrl) return updateCheckSchema.parse(known)
    const usage = query.reportUsage === 'true' ? Object.entries(query).filter(([name]) => usageFields.includes(name)) : []
    const release = await readFeed(updateFeedUrl, [['appType', appType], ...usage])
    const available = /\d/.test(currentVersion) && compareVersions(release.version, currentVersion) > 0
    return updateCheckSchema.parse({ ...known, ...release, available })
  }

  http.get('/api/morvalen/update-check', async (context) => {
    const query = context.req.query()
    if (query.updateStatus !== 'true') return answerJson(await check(query))
    return answerJson({ available: isInstalling, currentVersion: version, error: lastFailure, startedAt })
  })

  http.post('/api/morvalen/update-install', async () => {
    const { restart } = services
    if (!updateCommand || !restart) {
      throw new HttpFailure(409, 'This server was installed by hand. Update it the same way, then start it again.')
    }
    if (isInstalling) throw new HttpFailure(409, 'The update is already being installed.')
    isInstalling = true
    lastFailure = undefined
    try {
      const release = await check({})
      if (!release.available) throw new HttpFailure(409, 'There is no newer version to install.')
      const { isFine, messages } = await tryShell(workingDirectory, updateCommand, { signal: AbortSignal.timeout(longestInstallation) })
      if (!isFine) throw new HttpFailure(500, describeMessages(messages) || 'The update command failed.')
      setTimeout(restart, restartDelay)
      return answerJson({ updateOwner: 'package-manager', version: release.version })
    } catch (error) {
      isInstalling = false
      lastFailure = error instanceof HttpFailure ? error.message : 'The update failed.'
      throw error
    }
  })
}

async function readFeed(address: string, query: string[][]): Promise<z.output<typeof releaseSchema>> {
  const url = new URL(address)
  for (const [name = '', value = ''] of query) url.searchParams.set(name, value)
  const response = await fetch(url, { signal: AbortSignal.timeout(10_000), headers: { accept: 'application/json' } }).catch(() => null)
  if (!response?.ok) throw new HttpFailure(502, 'The feed of releases could not be reached.', { code: 'releases-unreachable' })
  const release = releaseSchema.safeParse(await response.json().catch(() => null))
  if (!release.success) throw new HttpFailure(502, 'The feed of releases names no version.', { code: 'releases-unreachable' })
  return release.data
}
