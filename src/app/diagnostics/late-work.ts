import { enterPaletteCommands } from '../../shell/palette-commands'
import { useUIStore } from '../../shell/ui-store'
import { startDiagnosticCapture } from './capture/capture'
// Fetched along with this: once a server is away, its files are, too.
import './report/status-dialog'

enterPaletteCommands('diagnostics', [
  {
    id: 'open-status',
    title: (t) => t('commandPalette.item.showOpenCodeStatus'),
    icon: 'pulse',
    isSecondary: true,
    run: () => useUIStore.getState().setOpenCodeStatusDialogOpen(true),
  },
])

/** Answers how to stop. */
export function startDiagnostics(): () => void {
  return startDiagnosticCapture()
}
