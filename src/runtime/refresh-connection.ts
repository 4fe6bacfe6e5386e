import { checkSessionAuth } from './session-auth-store'
import { clearRuntimeUrlToken } from './url-token'

/** Tries the way to the window's server again at once, however long the streams meant to wait. */
export async function refreshRuntimeConnection(): Promise<void> {
  // A server that was started again doesn't know the old token.
  clearRuntimeUrlToken()
  // Streams that pause between their attempts end the pause when the browser is online again.
  window.dispatchEvent(new Event('online'))
  await checkSessionAuth()
}
