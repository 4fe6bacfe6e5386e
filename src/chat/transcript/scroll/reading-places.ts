import { z } from 'zod'
import { readJson, writeText } from '../../../runtime/browser-storage'

/** What lay at the top of the view: an element of a message, or of the whole row where it is part of no message. */
const readingPlace = z.object({
  messageId: z.string(),
  rowKey: z.string().optional(),
  /** Leads from the message or row to the element, by the places among its neighbours. */
  path: z.array(z.number()),
  /** How far below the top of the view it began. */
  offset: z.number(),
  /** The fragment that the address had. It led there once, and the reader has gone on since. */
  hash: z.string(),
})

export type ReadingPlace = z.infer<typeof readingPlace>

const storageKey = 'mv.chat.places'
const keptPlaces = 200
/** By session, the latest last. */
const storedPlaces = z.record(z.string(), z.unknown()).catch({})

/** Where this window has left them: in another one they may be read elsewhere. */
const ownPlaces = new Map<string, ReadingPlace | null>()

/** Where the session was left. Null: at its end. */
export function recallPlace(sessionId: string): ReadingPlace | null {
  const own = ownPlaces.get(sessionId)
  if (own !== undefined) return own
  return readingPlace.safeParse(storedPlaces.parse(readJson(storageKey))[sessionId]).data ?? null
}

export function rememberPlace(sessionId: string, place: ReadingPlace | null): void {
  ownPlaces.set(sessionId, place)
  const { [sessionId]: former, ...others } = storedPlaces.parse(readJson(storageKey))
  if (!place && former === undefined) return
  const entries = Object.entries<unknown>(others).slice(1 - keptPlaces)
  if (place) entries.push([sessionId, place])
  writeText(storageKey, JSON.stringify(Object.fromEntries(entries)))
}

type ReadElement = { element: Element; offset: number }

/** Of the elements at the top of the view, the first that can be found again. */
export function describePlace(elements: readonly ReadElement[]): ReadingPlace | null {
  const isInMessage = ({ element }: ReadElement) => element.closest('[data-message-id]') !== null
  const read = elements.find(isInMessage) ?? elements[0]
  const root = read?.element.closest<HTMLElement>('[data-message-id], [data-row-key]')
  if (!read || !root) return null
  const { messageId, rowKey } = root.dataset
  const path: number[] = []
  for (let element = read.element; element !== root; element = element.parentElement!) {
    path.unshift(Array.prototype.indexOf.call(element.parentElement!.children, element))
  }
  const firstOfRow = rowKey?.slice(rowKey.indexOf(':') + 1) ?? ''
  return { messageId: messageId ?? firstOfRow, rowKey, path, offset: read.offset, hash: location.hash }
}

/** The element itself, or the innermost around it that is there. */
export function findPlaceElement(node: Element, { messageId, rowKey, path }: ReadingPlace): Element | null {
  const selector = rowKey ? `[data-row-key="${CSS.escape(rowKey)}"]` : `[data-message-id="${CSS.escape(messageId)}"]`
  return path.reduce((element, index) => element?.children[index] ?? element, node.querySelector(selector))
}
