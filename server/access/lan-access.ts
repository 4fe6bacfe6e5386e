import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isRecord } from '../../src/lib/is-record'
import { parseJson } from '../../src/lib/parse-json'
import { listen, type Listener } from '../http/listener'
import type { Environment } from '../environment'

/**
 * Takes the port. Where HOST doesn't say who is let in, the settings may ask for the devices of the network; without a password nobody
 * lets them in.
 */
export async function openPort(environment: Environment): Promise<{ environment: Environment; listener: Listener }> {
  const { host, port } = environment
  if (await wantsNetwork(environment)) {
    const everywhere = '0.0.0.0'
    const listener = await listen(everywhere, port).catch(() => null)
    if (listener) return { environment: { ...environment, host: everywhere }, listener }
    // Another program may have the port on the network only. The user still needs the application to change that.
    return { environment: { ...environment, hasMissedNetwork: true }, listener: await listen(host, port) }
  }
  return { environment, listener: await listen(host, port) }
}

/** Only looks into the file: the data may belong to a server that runs. */
async function wantsNetwork({ isHostOpen, policy, dataDirectory, uiPassword }: Environment): Promise<boolean> {
  if (!isHostOpen || policy?.networkAccessBlocked) return false
  const text = await readFile(join(dataDirectory, 'settings.json'), 'utf8').catch(() => '')
  const stored = parseJson(text)
  return isRecord(stored) && stored.desktopLanAccessEnabled === true && Boolean(uiPassword || stored.desktopUiPassword)
}
