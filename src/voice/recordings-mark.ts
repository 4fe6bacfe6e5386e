import { readText, removeText, writeText } from '../sessions/browser-storage'
import { draftKey, subscribeDraftClears } from '../sessions/drafts/composer-drafts'

// As long as the browser keeps recordings there is a mark in local storage. A window that finds none loads nothing of them, and does
// not ask the database.

const markKey = 'morvalen.recordings'

const isMarked = () => readText(markKey) !== null

/** Answers whether later pages will know of them. */
export function markRecordings(): boolean {
  return isMarked() || writeText(markKey, 'kept')
}

export function unmarkRecordings(): void {
  if (isMarked()) removeText(markKey)
}

export async function loadKeptRecordings() {
  return isMarked() ? import('./kept-recordings').catch(() => null) : null
}

subscribeDraftClears(async (identity) => (await loadKeptRecordings())?.forgetRecordings(draftKey(identity)))
