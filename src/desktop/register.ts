import { isVSCodeWebView } from '../runtime/platform'
import { projectTools } from '../shell/chat/work-status-parts'
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { sessionMenuItems } from '../shell/session-menu'
import { registerBackgroundWork } from '../shell/window-parts'
import type { BrowserTabPlace } from './browser/tab-place'

// The browser beside the chat, and what windows of the desktop shell have more than those of a browser.

// An editor shows pages by itself.
if (!isVSCodeWebView()) {
  registerContextSurface<BrowserTabPlace>('browser', {
    load: () => import('./browser/browser-tab').then((module) => module.BrowserTab),
    props: ({ directory: panel, tab: { id: tabId, targetPath: initialUrl, targetDirectory, ownerSessionId }, visible }) => {
      return { panel, directory: targetDirectory ?? panel, tabId, initialUrl, ownerSessionId, visible }
    },
  })
  registerBackgroundWork('main', () => import('./agent/agent-browser').then((module) => module.AgentBrowser))
  registerBackgroundWork('main', () => import('./browser/web-links').then((module) => module.WebLinks))
}

// These do nothing outside of the desktop shell.
registerBackgroundWork('main', () => import('./tray/tray').then((module) => module.Tray))
registerBackgroundWork('all', () => import('./mini-chat/open-mini-chat').then((module) => module.MiniChatShortcut))
sessionMenuItems.enter('mini-chat', () => import('./mini-chat/open-mini-chat').then((module) => module.MiniChatMenuItem))
projectTools.enter('open-in-application', () => import('./applications/open-in-application').then((module) => module.OpenInApplication))
