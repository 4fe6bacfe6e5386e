import { answerJson } from '../../files/calls'
import { HttpFailure } from '../../http/failure'
import type { Room } from '../../services'

/**
 * The choice of a model for each prompt needs a classifier, and this server has none. The application then shows that this
 * is not available, and offers nothing that depends on it.
 */
export const routingRoom: Room = ({ http }) => {
  http.get('/api/morvalen/routing', () => answerJson({
    available: false,
    autoReady: false,
    config: { enabled: false, fallback: null, categories: [] },
    builtins: [],
    classifier: null,
    tokenPresent: false,
    customEndpoint: null,
    enterpriseMode: false,
  }))
  http.all('/api/morvalen/routing/*', () => {
    throw new HttpFailure(501, 'This server cannot classify prompts.')
  })
}
