import { randomId } from '../../lib/random-id'
import { readText, writeText } from '../../runtime/browser-storage'

const key = 'morvalen.launcherId'

function createId(): string {
  const id = randomId()
  writeText(key, id, 'sessionStorage')
  return id
}

/** Of this tab, also after a reload: only the one that has begun several attempts makes one result of them by itself. */
export const launcherId = readText(key, 'sessionStorage') ?? createId()
