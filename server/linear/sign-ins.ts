/*
 * Starts a sign-in on Linear's page and turns its success into a connected workspace. The
 * inherited class keeps track of the flows; begin gives it the step that trades the proof for a
 * token.
 */
import { HttpFailure } from '../http/failure'
import type { Environment } from '../environment'
import { BrowserSignIns } from '../source-control/browser-sign-ins'
import { askForLinearToken } from './ask-linear'
import type { LinearWorkspaces } from './workspaces'

export const callbackPath = '/api/linear/auth/callback'

/** Sign-ins on Linear's own page. */
export class LinearSignIns extends BrowserSignIns {
  constructor(
    private readonly environment: Environment,
    private readonly workspaces: LinearWorkspaces,
  ) {
    super(callbackPath)
  }

  begin(origin: string): { flowId: string; authorizationUrl: string } {
    const { linearClientId } = this.environment
    if (!linearClientId) throw new HttpFailure(400, 'This server is not registered at Linear. Use a key of your own.')
    const { flowId, query } = this.start('Linear', origin, async (proof) => {
      // Uses the client id from the start of the flow, the same one that the address carries.
      const grant = await askForLinearToken(this.environment, { ...proof, client_id: linearClientId })
      // Awaited, so the flow counts as successful only once the workspace is stored.
      if (grant) await this.workspaces.add(grant)
      return grant !== null
    })
    const asked = new URLSearchParams({ client_id: linearClientId, scope: 'read,write', prompt: 'consent', ...query })
    return { flowId, authorizationUrl: `https://linear.app/oauth/authorize?${asked}` }
  }
}
