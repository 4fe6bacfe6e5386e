import { aboutDialog } from './en/about-dialog'
import { chat } from './en/chat'
import { commandPalette } from './en/command-palette'
import { common } from './en/common'
import { contextPanel } from './en/context-panel'
import { contextRail } from './en/context-rail'
import { contextSidebar } from './en/context-sidebar'
import { contextUsage } from './en/context-usage'
import { desktopHostSwitcher } from './en/desktop-host-switcher'
import { dialog } from './en/dialog'
import { directoryExplorerDialog } from './en/directory-explorer-dialog'
import { diffView } from './en/diff-view'
import { errorBoundary } from './en/error-boundary'
import { failure } from './en/failure'
import { filesEditor } from './en/files-editor'
import { filesSaving } from './en/files-saving'
import { filesTree } from './en/files-tree'
import { filesView } from './en/files-view'
import { gitHistory } from './en/git-history'
import { gitIdentities } from './en/git-identities'
import { gitNetwork } from './en/git-network'
import { gitView } from './en/git-view'
import { header } from './en/header'
import { helpDialog } from './en/help-dialog'
import { inlineComment } from './en/inline-comment'
import { integrationsCatalog } from './en/integrations-catalog'
import { jsonTreeView } from './en/json-tree-view'
import { layout } from './en/layout'
import { linear } from './en/linear'
import { markdownRenderer } from './en/markdown-renderer'
import { memoryDebugPanel } from './en/memory-debug-panel'
import { mobile } from './en/mobile'
import { miniChat } from './en/mini-chat'
import { multirun } from './en/multirun'
import { notifications } from './en/notifications'
import { numberInput } from './en/number-input'
import { onboarding } from './en/onboarding'
import { openInApp } from './en/open-in-app'
import { openCodeStatusDialog } from './en/opencode-status-dialog'
import { opencodeCompatibility } from './en/opencode-compatibility'
import { projectConfigError } from './en/project-config-error'
import { projectActions } from './en/project-actions'
import { projects } from './en/projects'
import { pullRequests } from './en/pull-requests'
import { pwa } from './en/pwa'
import { references } from './en/references'
import { relayConnection } from './en/relay-connection'
import { review } from './en/review'
import { rightSidebar } from './en/right-sidebar'
import { routing } from './en/routing'
import { saveProjectPlanDialog } from './en/save-project-plan-dialog'
import { sessionAuth } from './en/session-auth'
import { sessionRows } from './en/session-rows'
import { searchInput } from './en/search-input'
import { server } from './en/server'
import { session } from './en/session'
import { sessions } from './en/sessions'
import { settings } from './en/settings'
import { sidebar } from './en/sidebar'
import { snippets } from './en/snippets'
import { sortableTabsStrip } from './en/sortable-tabs-strip'
import { sourceBoard } from './en/source-board'
import { spaces } from './en/spaces'
import { startup } from './en/startup'
import { terminalView } from './en/terminal-view'
import { terminalViewport } from './en/terminal-viewport'
import { textarea } from './en/textarea'
import { updateDialog } from './en/update-dialog'
import { usageStats } from './en/usage-stats'
import { voice } from './en/voice'
import { walkthrough } from './en/walkthrough'
import { worktree } from './en/worktree'

/** Every text of the application in English, by key. A new area of keys joins here. */
export const english = {
  ...aboutDialog,
  ...chat,
  ...commandPalette,
  ...common,
  ...contextPanel,
  ...contextRail,
  ...contextSidebar,
  ...contextUsage,
  ...desktopHostSwitcher,
  ...dialog,
  ...directoryExplorerDialog,
  ...diffView,
  ...errorBoundary,
  ...failure,
  ...filesEditor,
  ...filesSaving,
  ...filesTree,
  ...filesView,
  ...gitHistory,
  ...gitIdentities,
  ...gitNetwork,
  ...gitView,
  ...header,
  ...helpDialog,
  ...inlineComment,
  ...integrationsCatalog,
  ...jsonTreeView,
  ...layout,
  ...linear,
  ...markdownRenderer,
  ...memoryDebugPanel,
  ...mobile,
  ...miniChat,
  ...multirun,
  ...notifications,
  ...numberInput,
  ...onboarding,
  ...opencodeCompatibility,
  ...openInApp,
  ...openCodeStatusDialog,
  ...projectConfigError,
  ...projectActions,
  ...projects,
  ...pullRequests,
  ...pwa,
  ...references,
  ...relayConnection,
  ...review,
  ...rightSidebar,
  ...routing,
  ...saveProjectPlanDialog,
  ...searchInput,
  ...server,
  ...sessionAuth,
  ...sessionRows,
  ...session,
  ...sessions,
  ...settings,
  ...sidebar,
  ...snippets,
  ...sortableTabsStrip,
  ...sourceBoard,
  ...spaces,
  ...startup,
  ...terminalView,
  ...terminalViewport,
  ...textarea,
  ...updateDialog,
  ...usageStats,
  ...voice,
  ...walkthrough,
  ...worktree,
}
