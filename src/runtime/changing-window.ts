import { randomId } from '../lib/random-id'

/** The server tells all windows of a change. This one reads again by itself what it has changed. */
export const changingWindow = randomId()
