import { chat } from './en/chat'
import { common } from './en/common'
import { contextPanel } from './en/context-panel'
import { contextRail } from './en/context-rail'
import { contextUsage } from './en/context-usage'
import { dialog } from './en/dialog'
import { errorBoundary } from './en/error-boundary'
import { header } from './en/header'
import { layout } from './en/layout'
import { markdownRenderer } from './en/markdown-renderer'
import { numberInput } from './en/number-input'
import { projects } from './en/projects'
import { sessions } from './en/sessions'
import { settings } from './en/settings'
import { sidebar } from './en/sidebar'
import { sortableTabsStrip } from './en/sortable-tabs-strip'
import { spaces } from './en/spaces'
import { terminalView } from './en/terminal-view'
import { textarea } from './en/textarea'
import { worktree } from './en/worktree'

/** Every text of the application in English, by key. A new area of keys joins here. */
export const english = {
  ...chat,
  ...common,
  ...contextPanel,
  ...contextRail,
  ...contextUsage,
  ...dialog,
  ...errorBoundary,
  ...header,
  ...layout,
  ...markdownRenderer,
  ...numberInput,
  ...projects,
  ...sessions,
  ...settings,
  ...sidebar,
  ...sortableTabsStrip,
  ...spaces,
  ...terminalView,
  ...textarea,
  ...worktree,
}
