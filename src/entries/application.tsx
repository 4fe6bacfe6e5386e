// First: the requests it sends must not wait for the views.
import './begin'
import '../theme/styles.css'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { App } from '../app/application-root'
import '../app/notifications/register'
import '../app/palette/register'
import { LocaleProvider } from '../i18n/i18n-provider'
import type { RuntimeApis } from '../runtime/apis'
import { AppFontProvider } from '../theme/app-fonts'
import { ThemeSystemProvider } from '../theme/theme-system'

/** The main application. What the stores remember shows at once. */
export function mountApplication(apis: RuntimeApis): void {
  const root = document.getElementById('root')
  if (!root) throw new Error('Root element not found')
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
