/*
 * Puts the main application on the page. The bare register imports run for their effects while
 * this module loads, so before mountApplication can be called. That function waits for the first
 * screen's data, opens a draft where nothing is open, and then renders App within the language,
 * theme and font providers.
 */
import { openDraftWhereNothingIs } from '../sessions/drafts/session-draft'
import '../theme/styles.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from '../app/application-root'
import '../access/register'
import '../app/diagnostics/register'
import '../app/notifications/register'
import '../app/palette/register'
import '../app/register'
import { fetchFirstScreen } from '../app/start-up/first-screen'
import '../app/updates/register'
import '../attempts/register'
import '../chat/register'
import '../desktop/register'
import '../files/register'
import '../git/register'
import '../git/worktrees/register'
import { LocaleProvider } from '../i18n/i18n-provider'
import '../mobile/register'
import '../review/register'
import type { RuntimeApis } from '../runtime/apis'
import '../settings/register'
import '../sidebar/projects/register'
import '../sidebar/register'
import '../accounts/register'
import '../automation/register'
import '../source-control/register'
import '../extensions/register'
import '../spaces/register'
import '../terminal/register'
import { AppFontProvider } from '../theme/fonts/app-fonts'
import { ThemeSystemProvider } from '../theme/theme-system'
import '../usage/register'
import '../voice/register'

/** The main application. What the stores remember shows at once. */
export async function mountApplication(apis: RuntimeApis): Promise<void> {
  const root = document.getElementById('root')
  // The function is async, so the caller gets this as a rejected promise, before anything is
  // fetched.
  if (!root) throw new Error('Root element not found')
  // Nothing is drawn until this settles. If it rejects, neither the draft nor the render below is
  // reached.
  await fetchFirstScreen()
  // The chat would do it itself, but would then be drawn twice.
  openDraftWhereNothingIs()
  createRoot(root).render(
    <StrictMode>
      <LocaleProvider>
        <ThemeSystemProvider>
          <AppFontProvider>
            <App apis={apis} />
          </AppFontProvider>
        </ThemeSystemProvider>
      </LocaleProvider>
    </StrictMode>,
  )
}
