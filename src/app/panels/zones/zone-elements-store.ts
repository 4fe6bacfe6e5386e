import { create } from 'zustand'
import type { ContextZone } from '../../../shell/context-panel/context-surfaces'

type ZoneElements = { readonly [Zone in ContextZone]?: HTMLElement | null }

/** Where in the page each zone shows its surfaces, and the place in its header for what the one in front adds. */
export const useZoneElements = create<{ body: ZoneElements; headerSlot: ZoneElements }>()(() => ({ body: {}, headerSlot: {} }))

export function setZoneElement(kind: 'body' | 'headerSlot', zone: ContextZone, element: HTMLElement | null): void {
  useZoneElements.setState((state) => ({ [kind]: { ...state[kind], [zone]: element } }))
}
