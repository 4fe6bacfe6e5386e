import { describeError } from './describe-errors'
import { recordDiagnosticEvent } from './event-buffer'

const levels = ['debug', 'info', 'log', 'warn', 'error'] as const
type Level = (typeof levels)[number]

/** What the application's own lines begin with, in brackets. */
const ownPrefixes = new Set([
  'agentsstore',
  'bootstrap',
  'chat-message',
  'chatinput',
  'commandsstore',
  'configstore',
  'configsync',
  'event-pipeline',
  'fork',
  'globalsessions',
  'mcpconfigstore',
  'modelcontrols',
  'multirun',
  'notifications',
  'opencodeclient',
  'permissioncard',
  'pluginsstore',
  'providers',
  'push',
  'pwa',
  'queue',
  'reloadopencodeconfiguration',
  'revert',
  'review-flow',
  'session-actions',
  'session-directory',
  'session-warming',
  'startup-trace',
  'sync',
  'terminal',
  'web-search',
])

/** Only where a line comes from and what kind of error it tells of: its words may be anybody's. */
export function recordConsoleCall(level: Level, text: string, error: unknown): void {
  const prefix = /^\[([a-z-]+)\]/i.exec(text.slice(0, 64))?.[1]?.toLowerCase()
  const isOwn = prefix !== undefined && ownPrefixes.has(prefix)
  if (!isOwn && level !== 'warn' && level !== 'error') return
  const detail = describeError(error)
  recordDiagnosticEvent({
    at: Date.now(),
    source: isOwn ? `renderer/${prefix}` : 'renderer',
    action: `console.${level}`,
    ...(detail && { detail }),
  })
}

/** Every call still does what it did. Answers how to stop. */
export function captureConsole(isActive: () => boolean): () => void {
  const restore = levels.map((level) => {
    const original = console[level]
    const wrapper = (...values: unknown[]) => {
      try {
        const [first] = values
        const isGrave = level === 'warn' || level === 'error'
        if (isActive())
          recordConsoleCall(
            level,
            typeof first === 'string' ? first : '',
            isGrave ? values.find((value) => value instanceof Error) : undefined,
          )
      } catch {
        // Whoever logs must not fail for it.
      }
      original.apply(console, values)
    }
    console[level] = wrapper
    return () => {
      if (console[level] === wrapper) console[level] = original
    }
  })
  return () => restore.forEach((undo) => undo())
}
