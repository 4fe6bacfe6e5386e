import { draftKey, subscribeDraftClears } from '../sessions/drafts/composer-drafts'

// As long as the browser keeps recordings there is an empty database of this name. A window that finds none loads nothing of them.
// Local storage is no place for it: what is written there reaches the disk much later, and a browser that crashes takes it along.

const name = 'morvalen-recordings'

export function markRecordings(): void {
  const request = indexedDB.open(name)
  request.addEventListener('success', () => request.result.close())
}

export function unmarkRecordings(): void {
  indexedDB.deleteDatabase(name)
}

export async function loadKeptRecordings() {
  // Some browsers don't tell them, or have none for this page.
  const databases = await Promise.resolve()
    .then(() => indexedDB.databases())
    .catch(() => [])
  return databases.some((database) => database.name === name) ? import('./kept-recordings').catch(() => null) : null
}

subscribeDraftClears(async (identity) => (await loadKeptRecordings())?.forgetRecordings(draftKey(identity)))
