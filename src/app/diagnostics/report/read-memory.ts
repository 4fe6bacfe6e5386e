/*
 * Writes three lines on the window's load: script memory, the messages held in the sync stores,
 * and the page's size and age. Without a store registry the counts are 0.
 */
import { getChildStoreRegistry } from '../../../sync/directories/child-store-registry'

type MemoryOfPage = { usedJSHeapSize: number; jsHeapSizeLimit: number }

/** How much this window holds. */
export function readMemory(): string[] {
  // Not every browser has `performance.memory`, hence the optional type and the sentence that
  // takes its place.
  const { memory } = performance as unknown as { memory?: MemoryOfPage }
  const megabytes = (bytes: number) => `${Math.round(bytes / 2 ** 20)} MB`
  const folders = [...(getChildStoreRegistry()?.children.values() ?? [])].map((store) => Object.values(store.getState().message))
  const chats = folders.flat()
  const messages = chats.reduce((sum, held) => sum + held.length, 0)
  const minutes = Math.round(performance.now() / 60_000)
  return [
    memory ? `scripts: ${megabytes(memory.usedJSHeapSize)} of ${megabytes(memory.jsHeapSizeLimit)}` : 'scripts: this browser does not tell',
    `held: ${messages} messages of ${chats.length} chats in ${folders.length} folders`,
    `page: ${document.getElementsByTagName('*').length} elements, open for ${minutes} minutes`,
  ]
}
