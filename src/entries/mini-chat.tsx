/*
 * Starts the window that shows a single chat. Loading the module runs the register imports for
 * their effects alone, so they are done before startMiniChat can be called. That function then
 * hands the runtime interfaces to begin, and after it to the view, which it renders inside the
 * providers for language, theme and fonts. The start in main.tsx imports it late, once the server
 * has been looked for and the texts are restored, and returns with it, so the main application
 * isn't mounted in such a window.
 */
import '../theme/styles.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import '../access/register'
import { MiniChatRoot } from '../app/mini-chat-root'
import '../app/diagnostics/register'
import '../app/register'
import '../automation/register'
import '../chat/register'
import { readAskedChat, showAskedChat } from '../desktop/mini-chat/asked-chat'
import '../desktop/register'
import { LocaleProvider } from '../i18n/i18n-provider'
import type { RuntimeApis } from '../runtime/apis'
import '../settings/register'
import { AppFontProvider } from '../theme/fonts/app-fonts'
import { ThemeSystemProvider } from '../theme/theme-system'
import '../usage/register'
import '../voice/register'
import { begin } from './begin'

/** A small window of the desktop shell, which shows one chat beside the main window. */
export function startMiniChat(apis: RuntimeApis): void {
  const root = document.getElementById('root')
  // Checked before begin, so that a page without this element fails before anything has been
  // started.
  if (!root) throw new Error('Root element not found')
  // The address is read when begin calls this function, not while the options are made.
  begin(apis, { logLabel: '[mini-chat-main]', showFirstChat: () => showAskedChat(readAskedChat(location.search)) })
  createRoot(root).render(
    <StrictMode>
      <LocaleProvider>
        <ThemeSystemProvider>
          <AppFontProvider>
            <MiniChatRoot apis={apis} />
          </AppFontProvider>
        </ThemeSystemProvider>
      </LocaleProvider>
    </StrictMode>,
  )
}
