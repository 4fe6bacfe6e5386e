import { useConfigStore } from '../../config/config-store'
import { probeConnection } from '../../config/opencode/connection-check'
import { countAsWaitingSend, waitForOpenCodeBeforeSend } from '../../config/opencode/opencode-start-gate'
import { withCode } from '../../lib/error-code'
import { pause } from '../../lib/pause'
import { needsStreamedFetch } from '../../runtime/endpoint'
import { assertRuntimeUnchanged } from '../../runtime/opencode/client-core'
import { getMessageLoader } from '../../sync/messages/message-loader'

/** How long a message waits for a connection that was lost, and for each look whether it is back. */
const patience = { deadline: 15_000, probe: 3_000 }
/** Requests through a relay or a proxy take their time. */
const patienceFromAfar = { deadline: 45_000, probe: 10_000 }
const askingInterval = 100
const patientAskingInterval = 500

/** Settles when OpenCode answers. Rejects with a text for the user when it doesn't in time. */
export async function awaitOpenCodeConnection(): Promise<void> {
  await waitForOpenCodeBeforeSend()
  if (!useConfigStore.getState().isConnected) await countAsWaitingSend(awaitLostConnection())
}

/** Settles when OpenCode answers and the window follows its sessions, however long that takes. Rejects after a change of server. */
export async function whenOpenCodeAnswers(runtimeKey: string): Promise<void> {
  assertRuntimeUnchanged(runtimeKey)
  const isReady = () => useConfigStore.getState().isConnected && getMessageLoader() !== null
  if (isReady()) return
  await countAsWaitingSend(
    (async () => {
      while (!isReady()) {
        // Before its first answer the start of the window asks for it.
        if (useConfigStore.getState().hasEverConnected) await probeConnection({ timeoutMs: patience.probe })
        if (!isReady()) await pause(patientAskingInterval)
        assertRuntimeUnchanged(runtimeKey)
      }
    })(),
  )
}

async function awaitLostConnection(): Promise<void> {
  const { deadline, probe } = needsStreamedFetch() ? patienceFromAfar : patience
  const end = Date.now() + deadline
  for (let left = deadline; left > 0; left = end - Date.now()) {
    if (useConfigStore.getState().isConnected) return
    if (await probeConnection({ timeoutMs: Math.min(probe, left) })) return
    await pause(Math.min(askingInterval, end - Date.now()))
  }
  throw withCode(new Error('OpenCode does not answer. The message was not sent.'), 'agent-silent')
}
