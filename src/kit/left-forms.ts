import { isRecord } from '../lib/is-record'
import { randomId } from '../lib/random-id'
import { readJson, removeText, writeText } from '../runtime/browser-storage'
import { lastingKey } from '../runtime/lasting-texts'

// What is typed into a form lies in memory until it is saved or discarded. For a page that ends without a word, as in a crash, a copy
// stays in the browser, and the next page that shows the form goes on with it. Nothing secret may go into one.

/** `page`: whose form it is. That page holds a lock, which the browser opens when it is gone. */
type LeftForm = { page: string; values: unknown }

const prefix = lastingKey('morvalen.left-form:')
const page = randomId()
/** Over plain HTTP there are none. */
const locks = () => globalThis.navigator?.locks as LockManager | undefined
const lockOf = (id: unknown) => `morvalen-forms:${String(id)}`
/** The forms that this page has copied. */
const own = new Set<string>()
let isLocked = false

/** Null: it was saved or discarded. */
export function keepForm(id: string, values: object | null): void {
  if (!values) return void (own.has(id) && forgetForm(id))
  if (!isLocked)
    void locks()
      ?.request(lockOf(page), () => new Promise(() => {}))
      .catch(() => {})
  isLocked = true
  own.add(id)
  writeText(prefix + id, JSON.stringify({ page, values } satisfies LeftForm))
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
  if (!isRecord(left) || !isRecord(left.values) || left.page === page) return null
  const { held = [] } = (await locks()?.query()) ?? {}
  return held.some(({ name }) => name === lockOf(left.page)) ? null : left.values
}
