import { createContext, type RefObject } from 'react'
import type { SelectionSource } from './selection-rules'

export const noSelectionSource: SelectionSource = { entries: [], descendantIds: [] }

/** Lets rows ask for the list's order at the moment of a click, without being drawn again whenever it changes. */
export const SelectionSourceContext = createContext<RefObject<SelectionSource>>({ current: noSelectionSource })
