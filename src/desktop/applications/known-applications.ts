/*
 * Joins a fixed table of programs with what the shell has found on this computer. The result keeps
 * the order of the table, not that of the findings, and the names to look for come from the same
 * table, so that both sides match on appName.
 */
import { translateNow } from '../../i18n/translate-now'
import { operatingSystem } from '../../runtime/platform'

/** `appName`: as the desktop shell looks for it. */
export type KnownApplication = { id: string; label: string; appName: string }

/**
 * Id, label and, where it differs from the label, the name to look for: iTerm2 is looked for as
 * "iTerm". The order is that of the menu, and the first row stands in when the chosen program is
 * missing.
 */
const rows = [
  ['finder', 'Finder'],
  ['terminal', 'Terminal'],
  ['iterm2', 'iTerm2', 'iTerm'],
  ['ghostty', 'Ghostty'],
  ['vscode', 'VS Code', 'Visual Studio Code'],
  ['vscode-insiders', 'VS Code Insiders', 'Visual Studio Code - Insiders'],
  ['intellij', 'IntelliJ', 'IntelliJ IDEA'],
  ['visual-studio', 'Visual Studio'],
  ['cursor', 'Cursor'],
  ['android-studio', 'Android Studio'],
  ['pycharm', 'PyCharm'],
  ['xcode', 'Xcode'],
  ['sublime-text', 'Sublime', 'Sublime Text'],
  ['webstorm', 'WebStorm'],
  ['rider', 'Rider'],
  ['zed', 'Zed'],
  ['phpstorm', 'PhpStorm'],
  ['eclipse', 'Eclipse'],
  ['windsurf', 'Windsurf'],
  ['vscodium', 'VSCodium'],
  ['rustrover', 'RustRover'],
  ['kiro', 'Kiro'],
  ['antigravity', 'Antigravity'],
  ['trae', 'Trae'],
] as const

const knownApplications: readonly KnownApplication[] = rows.map(([id, label, appName = label]) => ({ id, label, appName }))
export const knownNames = knownApplications.map(({ appName }) => appName)

/** Every system has a file manager and a terminal. */
const alwaysThere = ['finder', 'terminal']

export type Application = KnownApplication & { icon: string | null }

/** The ones that can be offered, called as this system calls them. */
export function listApplications(
  installed: readonly { name: string; iconDataUrl?: string | null }[],
  system = operatingSystem(),
): Application[] {
  return knownApplications.flatMap((row) => {
    // Names must be equal to the letter, and the table's own appName counts here, before the file
    // manager is renamed.
    const found = installed.find(({ name }) => name === row.appName)
    if (!found && !alwaysThere.includes(row.id)) return []
    // Later spreads win: on win32 the finder row keeps its id but becomes "Explorer" with appName
    // "File Explorer". For other rows the condition is false, and spreading false adds nothing.
    return { ...row, ...(row.id === 'finder' && describeFileManager(system)), icon: found?.iconDataUrl ?? null }
  })
}

function describeFileManager(system: string): Partial<KnownApplication> {
  if (system === 'win32') return { label: 'Explorer', appName: 'File Explorer' }
  return system === 'linux' ? { label: translateNow('openInApp.fileManager') } : {}
}
