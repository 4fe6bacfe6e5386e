/*
 * Keeps at most one page open in place of the chat and switches between pages. Flags, project ids
 * and keys are treated alike: a truthy value means open. `closedSurfaces` is both the initial
 * state and the base that each opening is spread over, which closes the page shown before. The
 * setters go through `show`, except for opening the archive page, which changes a query and a
 * counter in the same step.
 */
import type { Change } from './ui-setters'

// Pages that fill the main area in place of the chat. Opening one closes the others.

export type MainSurfaces = {
  isScheduledTasksDialogOpen: boolean
  isArchivePageOpen: boolean
  isIntegrationsCatalogOpen: boolean
  isUsageStatsPageOpen: boolean
  isSourceBoardOpen: boolean
  worktreesPageProjectId: string | null
  spacesPageProjectId: string | null
  runOverviewKey: string | null
  /** Id of the extension whose page is shown. */
  openGuestPageId: string | null
}

/**
 * A new page needs a falsy value here: `surfaceNames` is derived from these keys, and a truthy
 * value would count as an open page.
 */
const closedSurfaces: MainSurfaces = {
  isScheduledTasksDialogOpen: false,
  isArchivePageOpen: false,
  isIntegrationsCatalogOpen: false,
  isUsageStatsPageOpen: false,
  isSourceBoardOpen: false,
  worktreesPageProjectId: null,
  spacesPageProjectId: null,
  runOverviewKey: null,
  openGuestPageId: null,
}

const surfaceNames = Object.keys(closedSurfaces) as (keyof MainSurfaces)[]

/** The page that is shown in place of the chat; null: the chat is. */
export function getOpenMainSurface(state: MainSurfaces): keyof MainSurfaces | null {
  return surfaceNames.find((name) => Boolean(state[name])) ?? null
}

type ArchivePage = {
  archivePageSearch: string
  /** Counts the openings: the archive page is built afresh for each, with `archivePageSearch` as its first query. */
  archivePageOpenCount: number
}

export type MainSurfacesState = MainSurfaces &
  ArchivePage & {
    setScheduledTasksDialogOpen(isOpen: boolean): void
    setArchivePageOpen(isOpen: boolean, search?: string): void
    setIntegrationsCatalogOpen(isOpen: boolean): void
    setUsageStatsPageOpen(isOpen: boolean): void
    setSourceBoardOpen(isOpen: boolean): void
    setWorktreesPageProjectId(projectId: string | null): void
    setSpacesPageProjectId(projectId: string | null): void
    setRunOverviewKey(runKey: string | null): void
    setOpenGuestPage(extensionId: string | null): void
    /** Shows the chat again. */
    closeMainSurfaces(): void
  }

export function createMainSurfacesState(change: Change<MainSurfaces & ArchivePage>): MainSurfacesState {
  // Opening the worktrees page with 'p1' while the archive page is open resets all nine fields,
  // then sets that one. A falsy value, '' included, clears only the named field, so a late close
  // of one page can't hide another that has since replaced it.
  const show = <Name extends keyof MainSurfaces>(name: Name, value: MainSurfaces[Name]) => {
    if (value) change({ ...closedSurfaces, [name]: value })
    else change((state) => (state[name] ? { [name]: closedSurfaces[name] } : state))
  }
  return {
    ...closedSurfaces,
    archivePageSearch: '',
    archivePageOpenCount: 0,
    setScheduledTasksDialogOpen: (isOpen) => show('isScheduledTasksDialogOpen', isOpen),
    setArchivePageOpen(isOpen, search = '') {
      if (!isOpen) return show('isArchivePageOpen', false)
      // The new count needs the current one, hence the function. Opening the page while it is
      // already open counts too, say from 2 to 3, and drops the old query if none is given.
      change((state) => ({
        ...closedSurfaces,
        isArchivePageOpen: true,
        archivePageSearch: search,
        archivePageOpenCount: state.archivePageOpenCount + 1,
      }))
    },
    setIntegrationsCatalogOpen: (isOpen) => show('isIntegrationsCatalogOpen', isOpen),
    setUsageStatsPageOpen: (isOpen) => show('isUsageStatsPageOpen', isOpen),
    setSourceBoardOpen: (isOpen) => show('isSourceBoardOpen', isOpen),
    setWorktreesPageProjectId: (projectId) => show('worktreesPageProjectId', projectId),
    setSpacesPageProjectId: (projectId) => show('spacesPageProjectId', projectId),
    setRunOverviewKey: (runKey) => show('runOverviewKey', runKey),
    setOpenGuestPage: (extensionId) => show('openGuestPageId', extensionId),
    closeMainSurfaces: () => change((state) => (getOpenMainSurface(state) ? closedSurfaces : state)),
  }
}
