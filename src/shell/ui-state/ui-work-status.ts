import { createSetters, type Change, type Setters } from './ui-setters'

// The work-status panel beside the chat, the same for all sessions.

export type WorkStatusFields = {
  /** The panel is shown. */
  workStatusPanelEnabled: boolean
  /** Open or collapsed; a section that is missing here does as it was made to. */
  workStatusExpandedSections: Record<string, boolean>
  workStatusSectionOrder: string[]
  workStatusHiddenSections: string[]
  /** False: the user never chose what is hidden, so the list may follow new defaults. */
  workStatusHiddenSectionsExplicit: boolean
}

const initialWorkStatusFields: WorkStatusFields = {
  workStatusPanelEnabled: true,
  workStatusExpandedSections: {},
  workStatusSectionOrder: [],
  workStatusHiddenSections: [],
  workStatusHiddenSectionsExplicit: false,
}

export type WorkStatusState = WorkStatusFields &
  Setters<WorkStatusFields> & {
    setWorkStatusPanelOpen(isOpen: boolean): void
    setWorkStatusSectionExpanded(id: string, isExpanded: boolean): void
    setWorkStatusSectionVisible(id: string, isVisible: boolean): void
  }

export function createWorkStatusState(change: Change<WorkStatusFields>): WorkStatusState {
  return {
    ...initialWorkStatusFields,
    ...createSetters(initialWorkStatusFields, change),
    setWorkStatusPanelOpen: (isOpen) => change({ workStatusPanelEnabled: isOpen }),
    setWorkStatusSectionExpanded: (id, isExpanded) =>
      change((state) => ({ workStatusExpandedSections: { ...state.workStatusExpandedSections, [id]: isExpanded } })),
    setWorkStatusHiddenSections: (ids) => change({ workStatusHiddenSections: ids, workStatusHiddenSectionsExplicit: true }),
    setWorkStatusSectionVisible: (id, isVisible) =>
      change((state) => {
        const others = state.workStatusHiddenSections.filter((hidden) => hidden !== id)
        return { workStatusHiddenSections: isVisible ? others : [...others, id], workStatusHiddenSectionsExplicit: true }
      }),
  }
}
