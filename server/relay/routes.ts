import type { RelayStatus } from '../../src/contract/relay'
import { HttpFailure } from '../http/failure'
import { callerOf } from '../http/arrival'
import type { Room } from '../services'

export const relayRoom: Room = ({ http }, { relay, reach }) => {
  reach.add(() => relay.routes())

  http.get('/api/morvalen/relay/status', (context) => context.json<RelayStatus>(relay.status()))

  http.post('/api/morvalen/relay/reset-identity', async (context) => {
    // A new identity would cut off whoever asks through the relay, and with them the only way back.
    if (callerOf(context.req.raw).way === 'relay')
      throw new HttpFailure(409, 'This can only be done when you are connected to the server directly.')
    await relay.resetIdentity()
    return context.json<RelayStatus>(relay.status())
  })
}
