import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { DiffFileLayout } from '../../shell/ui-state/ui-choices'
import { createWindowStorage } from '../../shell/window-storage'

export const usualTreeWidth = 260

type ReviewChoices = {
  /** Null: as there is room. */
  layout: DiffFileLayout | null
  wrapsLongLines: boolean
  /** In pixels, of the list of files beside the one that is read. */
  treeWidth: number
}

/** How this device shows changes. Whether white space counts is a setting of the user's. */
export const useReviewChoicesStore = create<ReviewChoices>()(
  persist((): ReviewChoices => ({ layout: null, wrapsLongLines: true, treeWidth: usualTreeWidth }), {
    name: 'morvalen.review',
    storage: createWindowStorage<ReviewChoices>(),
  }),
)
