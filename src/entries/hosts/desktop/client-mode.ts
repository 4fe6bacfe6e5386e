import { platformFetch } from '../../../runtime/platform-fetch'
import { windowHeaders } from '../../../runtime/window-key'
import { readHostState, writeHostState } from '../test-controls'
import { readHostConfig } from './saved-hosts'

// In client mode the shell starts no server of its own. The choice is a setting of that server, and takes effect when the application
// restarts. It ends when the application is to begin with this computer: otherwise nobody could take it back.

export const isClientMode = (): boolean => readHostState<boolean>('clientMode') === true

export async function beginChosenMode(): Promise<void> {
  const answer = await platformFetch('/api/config/settings', { headers: windowHeaders('') })
  const { desktopClientMode } = answer.ok ? ((await answer.json()) as { desktopClientMode?: boolean }) : {}
  writeHostState('clientMode', desktopClientMode || null)
  await endClientModeAtHome()
}

export async function endClientModeAtHome(): Promise<void> {
  const { defaultHostId } = readHostConfig()
  if (!isClientMode() || (defaultHostId !== null && defaultHostId !== 'local')) return
  writeHostState('clientMode', null)
  await platformFetch('/api/config/settings', {
    method: 'PUT',
    headers: { 'content-type': 'application/json', ...windowHeaders('') },
    body: JSON.stringify({ desktopClientMode: false }),
  })
}
