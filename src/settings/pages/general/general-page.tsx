/*
 * Puts the general page together from preference cards, desktop blocks and cards with their own
 * logic. generalSections says which rows exist and in which order; for rows with control 'own' the
 * component comes from a map keyed by row id. The runtime decides about the rest: the desktop
 * blocks need a local desktop runtime, and the passkeys card is left out in a VS Code webview. A
 * restart of OpenCode, reported by the last card, reaches UserVariables through a counter.
 */
import { useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { isDesktopLocalRuntime } from '../../../runtime/desktop-bridge'
import { isVSCodeWebView } from '../../../runtime/platform'
import { useUIStore } from '../../../shell/ui-store'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { PreferenceCard } from '../../../kit/preferences/preference-card'
import { DesktopAppSettings } from '../../desktop/desktop-app-settings'
import { DesktopNetworkSettings } from '../../desktop/desktop-network-settings'
import { QuickAccessSettings } from '../../desktop/quick-access-settings'
import { BrowserProviderRow } from './browser-provider-row'
import { FilePreviewRow } from './file-preview-row'
import { generalSections } from './general-preferences'
import { HiddenFilesRow } from './hidden-files-row'
import { OpenCodeProgramCard } from './opencode-program-card'
import { PasskeysCard } from './passkeys-card'
import { TerminalLoginRow, TerminalShellRow } from './terminal-rows'
import { TrustedAppLinks } from './trusted-app-links'
import { UserVariables } from './user-variables'
import { VimMappingsRow } from './vim-mappings-row'

/**
 * The names must equal the ids of the 'own' rows in generalSections; after a renamed id the two
 * would no longer meet. The elements are created once, when the module loads, and carry keys for
 * use in a list.
 */
const own = {
  'sessions.browser-provider': <BrowserProviderRow key="browser" />,
  'chat.dotfiles': <HiddenFilesRow key="hidden" />,
  'general.file-viewer-preview': <FilePreviewRow key="preview" />,
  'appearance.file-editor-vim-mappings': <VimMappingsRow key="mappings" />,
  'appearance.terminal-shell': <TerminalShellRow key="shell" />,
  'appearance.terminal-login-shell': <TerminalLoginRow key="login" />,
}

export function GeneralPage() {
  const { t } = useI18n()
  // A count rather than a flag, so that a second restart changes the prop again: 0, 1, 2.
  const [restarts, setRestarts] = useState(0)
  // The keymap decides about the rows that are offered.
  useUIStore((state) => state.fileEditorKeymap)
  return (
    <SettingsPageFrame title={t('settings.page.general.title')} description={t('settings.page.general.description')} showSaveStatus>
      {isDesktopLocalRuntime() && (
        <>
          <DesktopAppSettings />
          <QuickAccessSettings />
        </>
      )}
      {generalSections.map((section) => (
        <PreferenceCard key={section.title} section={section} own={own} />
      ))}
      {isDesktopLocalRuntime() && <DesktopNetworkSettings />}
      <UserVariables restarts={restarts} />
      {!isVSCodeWebView() && <PasskeysCard />}
      <TrustedAppLinks />
      {/* Its height is known only once the server has answered. */}
      <OpenCodeProgramCard onRestarted={() => setRestarts((count) => count + 1)} />
    </SettingsPageFrame>
  )
}
