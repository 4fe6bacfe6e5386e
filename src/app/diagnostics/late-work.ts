/*
 * Importing this enters the palette commands and starts to fetch the status dialog and the popups
 * ahead. The console tools are offered only after both fetches have succeeded. Capture doesn't
 * begin on import: it waits for `startDiagnostics`, whose caller gets the function that stops it.
 */
import { enterPaletteCommands } from '../../shell/palette-commands'
import { useUIStore } from '../../shell/ui-store'
import { fetchViewAhead } from '../../ui/late-view'
import { latePopups } from '../../ui/popups/late-library'
import { startDiagnosticCapture } from './capture/capture'
import { offerDebugTools } from './console/debug-tools'
import { loadStatusDialog } from './register'

enterPaletteCommands('diagnostics', [
  {
    id: 'open-status',
    title: (t) => t('commandPalette.item.showOpenCodeStatus'),
    icon: 'pulse',
    keywords: () => 'bug problem error support diagnostics logs',
    isSecondary: true,
    run: () => useUIStore.getState().setOpenCodeStatusDialogOpen(true),
  },
  {
    id: 'toggle-memory-debug',
    title: (t) => t('commandPalette.item.toggleMemoryDebug'),
    icon: 'bug',
    keywords: () => 'slow memory performance requests',
    isSecondary: true,
    // This only sends an event on the window, so it has no effect unless something listens for
    // that name.
    run: () => window.dispatchEvent(new Event('morvalen:memory-debug-toggle')),
  },
])

// Once a server is away, its files are, too.
void Promise.all([fetchViewAhead(loadStatusDialog), latePopups.load()]).then(offerDebugTools)

/** Answers how to stop. */
export function startDiagnostics(): () => void {
  return startDiagnosticCapture()
}
