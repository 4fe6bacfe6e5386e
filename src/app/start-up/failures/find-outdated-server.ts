import { serverVersion } from '../../../contract/access'
import { messageQueueCapability } from '../../../contract/message-queue'
import { partShellsCapability } from '../../../contract/opencode'
import { runtimeFetch } from '../../../runtime/request'

/** What every server that this application can work with says of itself. */
const requiredCapabilities = [partShellsCapability, messageQueueCapability]

/** The server's version when it is too old for this application, else null. */
export async function findOutdatedServer(signal: AbortSignal): Promise<string | null> {
  const response = await runtimeFetch('/api/version', { headers: { Accept: 'application/json' }, cache: 'no-store', signal })
  if (!response.ok) return null
  const { version, compatibility } = serverVersion.parse(await response.json())
  return requiredCapabilities.every((name) => compatibility.capabilities.includes(name)) ? null : version
}
