import { isRecord } from '../lib/is-record'
import { readJson, removeText, writeText } from '../runtime/browser-storage'
import { lastingKey } from '../runtime/lasting-texts'
import { isPageThere, pageKey } from '../runtime/living-pages'

// What is typed into a form lies in memory until it is saved or discarded. For a page that ends without a word, as in a crash, a copy
// stays in the browser, and the next page that shows the form goes on with it. Nothing secret may go into one.

/** `page`: whose form it is. */
type LeftForm = { page: string; values: unknown }

const prefix = lastingKey('morvalen.left-form:')
/** The forms that this page has copied. */
const own = new Set<string>()

/** Null: it was saved or discarded. */
export function keepForm(id: string, values: object | null): void {
  if (!values) return void (own.has(id) && forgetForm(id))
  own.add(id)
  writeText(prefix + id, JSON.stringify({ page: pageKey, values } satisfies LeftForm))
}

/** Also what an earlier page has left. Answers whether there was anything. */
export function forgetForm(id: string): boolean {
  own.delete(id)
  const isThere = readJson(prefix + id) !== undefined
  if (isThere) removeText(prefix + id)
  return isThere
}

/** What was typed into the form in a page that is gone. Null: nothing. */
export async function readLeftForm(id: string): Promise<Readonly<Record<string, unknown>> | null> {
  const left = readJson(prefix + id)
  if (!isRecord(left) || !isRecord(left.values) || left.page === pageKey) return null
  return isPageThere(String(left.page)) ? null : left.values
}
