import { access, constants } from 'node:fs/promises'
import { pluginAddress, type PluginRegistryResult } from '../../../src/contract/config'
import { isRecord } from '../../../src/lib/is-record'
import { isMissing } from '../../files/file-failures'
import { runProgram } from '../../processes/run-program'

// What the package registry says about plugins. npm itself asks it: so the user's own registry, proxy and keys count.

type Package = { versions: string[]; tags: Record<string, string> } | 'missing' | 'network'

const keptFor = 60 * 60_000
const longestAnswer = 15_000

/** "name", "name@1.2.3" or "@scope/name@next". Nothing else reaches npm. */
const packageSpec = /^((?:@[a-z0-9~-][\w.~-]*\/)?[a-z0-9~][\w.~-]*)(?:@([\w.^~<>=*| +-]*))?$/i
const exactVersion = /^\d+\.\d+\.\d+(?:[-+][\w.+-]+)?$/

export class PluginRegistry {
  readonly #known = new Map<string, { since: number; answer: Promise<Package> }>()

  /** `path`: where a spec that names a file leads; null for a package. */
  async describe(spec: string, path: string | null, refresh: boolean): Promise<PluginRegistryResult> {
    if (path !== null) return { spec, kind: await describePath(path) }
    if (pluginAddress.test(spec)) return { spec, kind: 'address' }
    const [, name, wanted = ''] = packageSpec.exec(spec) ?? []
    if (!name) return { spec, kind: 'npm-malformed' }
    const found = await this.#look(name, refresh)
    if (found === 'network') return { spec, kind: 'npm-network' }
    if (found === 'missing') return { spec, kind: 'npm-missing-package' }
    const currentVersion = exactVersion.test(wanted) ? wanted : found.tags[wanted]
    // Ranges are left to npm.
    const isUnknown = currentVersion ? !found.versions.includes(currentVersion) : /^[a-z]/i.test(wanted)
    if (isUnknown) return { spec, kind: 'npm-missing-version' }
    const { latest } = found.tags
    const hasUpdate = exactVersion.test(wanted) && latest !== undefined && isOlder(wanted, latest)
    return { spec, kind: 'npm-ok', name, currentVersion, latestVersion: latest, hasUpdate }
  }

  #look(name: string, refresh: boolean): Promise<Package> {
    const known = this.#known.get(name)
    if (known && !refresh && Date.now() - known.since < keptFor) return known.answer
    const answer = askNpm(name)
    this.#known.set(name, { since: Date.now(), answer })
    void answer.then((found) => {
      // The next one to ask may have a network.
      if (found === 'network') this.#known.delete(name)
    })
    return answer
  }
}

async function describePath(path: string) {
  try {
    await access(path, constants.R_OK)
    return 'path-ok'
  } catch (error) {
    return isMissing(error) ? 'path-missing' : 'path-unreadable'
  }
}

async function askNpm(name: string): Promise<Package> {
  const args = ['view', name, 'versions', 'dist-tags', '--json', '--fetch-retries=0', `--fetch-timeout=${longestAnswer}`]
  // On Windows npm is a script, which only a shell can start. The name holds nothing that means something there.
  const { output } = await runProgram('npm', args, { longest: longestAnswer, env: process.env, shell: process.platform === 'win32' })
  return readAnswer(output)
}

function readAnswer(output: string): Package {
  try {
    const answer: unknown = JSON.parse(output)
    if (!isRecord(answer)) return 'network'
    if (isRecord(answer.error)) return answer.error.code === 'E404' ? 'missing' : 'network'
    const tags = answer['dist-tags']
    return { versions: [answer.versions].flat().map(String), tags: isRecord(tags) ? (tags as Record<string, string>) : {} }
  } catch {
    return 'network'
  }
}

/** Numbers count first; of equal ones a version with a suffix such as "-beta" is the older one. */
function isOlder(version: string, other: string): boolean {
  const parts = (text: string) => (text.split(/[-+]/)[0] ?? '').split('.').map(Number)
  const [one, two] = [parts(version), parts(other)]
  const index = one.findIndex((part, place) => part !== two[place])
  if (index >= 0) return one[index]! < (two[index] ?? 0)
  return version.includes('-') && !other.includes('-')
}
