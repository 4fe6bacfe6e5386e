/*
 * Keeps the last item handed over for each pair of guest and folder, so that code outside React
 * can write it and a component reading it rerenders. A runtime reset empties the store.
 */
import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { FrameContext } from '../frames/frame-messages'

type Item = NonNullable<FrameContext['item']>

/** What the panel of an extension was given last, by folder and extension. */
const useHandedItems = create<Readonly<Record<string, Item>>>()(() => ({}))

registerRuntimeReset('caches', () => useHandedItems.setState({}, true))

function keyOf(guestId: string, directory: string): string {
  // Writer and reader both normalize the folder here, so spellings that normalizePath makes equal
  // share one entry.
  return `${guestId} ${normalizePath(directory)}`
}

export function handItem(guestId: string, directory: string, item: Item): void {
  useHandedItems.setState({ [keyOf(guestId, directory)]: item })
}

export function useHandedItem(guestId: string, directory: string): Item | null {
  return useHandedItems((items) => items[keyOf(guestId, directory)]) ?? null
}
