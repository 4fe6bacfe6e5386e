import { create } from 'zustand'

/** A link to a server that came from outside, while the window has none. */
export const useOfferedLink = create<{ link: string | null }>()(() => ({ link: null }))
