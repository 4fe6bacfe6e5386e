import { setTimeout as wait } from 'node:timers/promises'
import { HttpFailure } from '../../http/failure'
import type { Services } from '../../services'
import type { OpenCodeLink } from '../link/open-code-link'

const longestEnd = 10_000
const pause = 20

/** Ends the agent that this server started; it is started again at once. Resolves when the old one no longer answers. */
export async function restartAgent({ openCode }: Pick<Services, 'openCode'>): Promise<void> {
  const { running, history } = openCode.state()
  // An agent that does not run is being started already.
  if (!running) return
  const launchedAt = history?.lastOpenCodeLaunchDiagnostics?.launchedAt
  openCode.endAgent()
  await waitForEnd(openCode, launchedAt)
}

async function waitForEnd(openCode: OpenCodeLink, launchedAt: string | undefined): Promise<void> {
  for (let waited = 0; waited < longestEnd; waited += pause) {
    const { running, history } = openCode.state()
    if (!running || history?.lastOpenCodeLaunchDiagnostics?.launchedAt !== launchedAt) return
    await wait(pause)
  }
  throw new HttpFailure(504, 'OpenCode does not end.')
}
