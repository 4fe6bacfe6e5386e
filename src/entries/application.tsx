import '../theme/styles.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from '../app/application-root'
import '../app/notifications/register'
import '../app/palette/register'
import { showLastSession } from '../app/start-up/restore-session'
import { initializeApp } from '../config/initialize-app'
import '../config/register'
import { LocaleProvider } from '../i18n/i18n-provider'
import { setActiveRuntimeApis, type RuntimeApis } from '../runtime/apis'
import { trackDevice } from '../runtime/platform'
import { installRuntimeSwitchReset } from '../runtime/switch-reset'
import '../sessions/follow-server'
import '../sessions/register'
import { initializeSharedPreferences } from '../shell/shared-preferences'
import { AppFontProvider } from '../theme/app-fonts'
import { ThemeSystemProvider } from '../theme/theme-system'

/** The main application: what the stores remember shows at once, and the server is asked meanwhile. */
export function mountApplication(apis: RuntimeApis): void {
  const root = document.getElementById('root')
  if (!root) throw new Error('Root element not found')
  setActiveRuntimeApis(apis)
  installRuntimeSwitchReset()
  trackDevice()
  initializeSharedPreferences({ logLabel: '[main]' })
  showLastSession()
  // The server answers while the first picture is drawn.
  if (!apis.runtime.isVSCode) void initializeApp()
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
