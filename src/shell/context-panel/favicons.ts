import { create } from 'zustand'

/** The icons of sites that are open beside the chat, by origin, as data addresses. The oldest comes first. */
export const useFavicons = create<{ byOrigin: ReadonlyMap<string, string> }>()(() => ({ byOrigin: new Map() }))
