import { createSetters, type Change, type Setters } from './ui-setters'

// The state of this window: its layout, which dialogs are open, and what one part of it asks another part to do.

export type SettingsJump = { page: string; itemId: string | null }
/** `text`: what the line had in it when it was found. It may stand elsewhere by now. */
/** `heading`: as a link names it. */
export type FileNavigation = { path: string; line?: number; column?: number; text?: string; heading?: string }

export type WindowFields = {
  isSidebarOpen: boolean
  /** Set while the window is so narrow that the sidebar lies over the chat: whether it stands beside it in a wider one. */
  isSidebarOpenWhenWide: boolean | null
  /** The panel for which the sidebar was closed; it comes back with that panel's end. Outlives a change of the folder. */
  sidebarClosedFor: 'left' | 'right' | null
  /** Pixels; 0: the sidebar's default width. */
  sidebarWidth: number
  /** The phone's sheet and the drop-down of the header. */
  isSessionSwitcherOpen: boolean
  isSessionDropdownOpen: boolean
  isExpandedInput: boolean
  queuedMessagesExpanded: boolean
  isPromptNavigatorPanelOpen: boolean

  // Dialogs
  isHelpDialogOpen: boolean
  isAboutDialogOpen: boolean
  isOpenCodeStatusDialogOpen: boolean
  openCodeStatusText: string
  isProjectActionsDialogOpen: boolean
  isNewWorktreeDialogOpen: boolean
  /** Which panels have a button. */
  isPanelChoiceOpen: boolean
  isTimelineDialogOpen: boolean

  // The settings screen and what it is asked to show. Its pages clear the requests they took.
  isSettingsDialogOpen: boolean
  settingsPage: string
  settingsProjectsSelectedId: string | null
  settingsProvidersOpenRequested: string | null
  settingsProvidersConnectRequested: boolean

  /** A file that the files view is asked to reveal. */
  pendingFileNavigation: FileNavigation | null
  /**
   * A changed file that the panel of a folder is asked to show. `scope`: what the next commit takes of it, or what the last turn did to it,
   * comes first. `answer`: what ended the turn that changed it. What a later turn did to it is not shown in its place.
   */
  pendingDiff: { directory: string; path: string; scope?: 'staged' | 'turn'; answer?: string } | null

  parallelComposerRequest: { id: string; prompt: string } | null
  /** What the event stream last said of itself; diagnostics show it. */
  eventStreamStatus: string
}

const initialWindowFields: WindowFields = {
  isSidebarOpen: true,
  isSidebarOpenWhenWide: null,
  sidebarClosedFor: null,
  sidebarWidth: 0,
  isSessionSwitcherOpen: false,
  isSessionDropdownOpen: false,
  isExpandedInput: false,
  queuedMessagesExpanded: true,
  isPromptNavigatorPanelOpen: false,
  isHelpDialogOpen: false,
  isAboutDialogOpen: false,
  isOpenCodeStatusDialogOpen: false,
  openCodeStatusText: '',
  isProjectActionsDialogOpen: false,
  isNewWorktreeDialogOpen: false,
  isPanelChoiceOpen: false,
  isTimelineDialogOpen: false,
  isSettingsDialogOpen: false,
  settingsPage: 'home',
  settingsProjectsSelectedId: null,
  settingsProvidersOpenRequested: null,
  settingsProvidersConnectRequested: false,
  pendingFileNavigation: null,
  pendingDiff: null,
  parallelComposerRequest: null,
  eventStreamStatus: '',
}

type OtherFields = {
  /** The phone layout is in force. */
  isMobile: boolean
  isCommandPaletteOpen: boolean
  /** What the command palette looks for in messages as it opens. Empty: it begins with everything that has a name. */
  paletteMessageQuery: string
  settingsJumpRequest: SettingsJump | null
}

export type WindowState = WindowFields &
  OtherFields &
  Setters<WindowFields> & {
    setIsMobile(isMobile: boolean): void
    toggleSidebar(): void
    setCommandPaletteOpen(isOpen: boolean, messageQuery?: string): void
    toggleCommandPalette(): void
    toggleHelpDialog(): void
    togglePromptNavigatorPanel(): void
    /** Opens the settings screen at a page and, if named, at one of its items. */
    requestSettingsJump(page: string, itemId?: string): void
    clearSettingsJumpRequest(): void
    /** Clears the request only if it is still this one. */
    consumeParallelComposerRequest(id: string): void
  }

export function createWindowState(change: Change<WindowFields & OtherFields>): WindowState {
  return {
    ...initialWindowFields,
    ...createSetters(initialWindowFields, change),
    isMobile: false,
    setIsMobile: (isMobile) => change((state) => (state.isMobile === isMobile ? state : { isMobile })),
    toggleSidebar: () => change((state) => ({ isSidebarOpen: !state.isSidebarOpen })),
    isCommandPaletteOpen: false,
    paletteMessageQuery: '',
    setCommandPaletteOpen: (isCommandPaletteOpen, paletteMessageQuery = '') => change({ isCommandPaletteOpen, paletteMessageQuery }),
    toggleCommandPalette: () => change((state) => ({ isCommandPaletteOpen: !state.isCommandPaletteOpen, paletteMessageQuery: '' })),
    toggleHelpDialog: () => change((state) => ({ isHelpDialogOpen: !state.isHelpDialogOpen })),
    togglePromptNavigatorPanel: () => change((state) => ({ isPromptNavigatorPanelOpen: !state.isPromptNavigatorPanelOpen })),
    settingsJumpRequest: null,
    requestSettingsJump: (page, itemId) =>
      change(({ isSettingsDialogOpen, settingsPage }) => ({
        settingsJumpRequest: { page, itemId: itemId ?? null },
        isSettingsDialogOpen: true,
        // An open page may hold unsaved text: the screen leaves it by itself.
        settingsPage: isSettingsDialogOpen ? settingsPage : page,
      })),
    clearSettingsJumpRequest: () => change({ settingsJumpRequest: null }),
    consumeParallelComposerRequest: (id) =>
      change((state) => (state.parallelComposerRequest?.id === id ? { parallelComposerRequest: null } : state)),
  }
}
