import { Facet } from '@codemirror/state'

/** How the keys of an editor ask its owner to save. */
export const saveCommand = Facet.define<() => void>()
