/*
 * Turns commands, settings, sessions and projects into rows of one shape and sorts them into two
 * lists of sections, one to offer before typing and one to search. Each source has a hook of its
 * own that keeps its result until something it depends on changes, and usePaletteSections puts
 * them together. Commands and settings share one conversion, which also decides whether their keys
 * are shown. The `value` of a row begins with its kind, so that a session and a project with equal
 * ids stay apart, and sessions are compared by that value, too.
 */
import { useEffect, useMemo, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { useOpeningOrder } from '../../kit/use-opening-order'
import { formatPathForDisplay } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { isWebRuntime } from '../../runtime/platform'
import { useInstalledAppMode } from '../../runtime/window-mode'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { ProjectIconImage } from '../../sessions/projects/project-icon-image'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { usePaletteCommands, type PaletteCommand } from '../../shell/palette-commands'
import { listShownSessionIds } from '../../sidebar/header/tab-navigation'
import { chooseSession } from '../../sidebar/rows/session-actions'
import { getShortcutBinding } from '../../shell/shortcuts/actions'
import { isBrowserReservedBinding } from '../../shell/shortcuts/conflicts'
import { formatShortcutBinding } from '../../shell/shortcuts/labels'
import { useUIStore } from '../../shell/ui-store'
import { Icon } from '../../ui/icons/icon'
import { formatRelativeTimeCompact } from '../../sessions/lists/time-labels'
import { sessionActivityTime } from '../../sync/session-records'
import { createProjectFinder, listOpenableSessions, openProject } from './open-place'
import type { PaletteEntry, PaletteSection } from './palette-sections'
import { useCommands } from './window-commands'

const mostRecent = 5

const iconClass = 'shrink-0 text-muted-foreground'
const sessionIcon = <Icon name="chat-4" className={iconClass} />
const folderIcon = <Icon name="folder" className={iconClass} />

type PaletteSections = {
  /** What shows before anything is typed. */
  offered: readonly PaletteSection[]
  /** Where words are looked for. */
  searched: readonly PaletteSection[]
}

export function usePaletteSections(): PaletteSections {
  const commands = useCommands()
  const settings = useSettings()
  const toEntry = useCommandEntry()
  const sessions = useSessionEntries()
  const projects = useProjectEntries()
  const currentSessionId = useSessionUiStore((state) => state.currentSessionId)

  // The order of the shown sessions is read at this moment and not subscribed to. It is read again
  // when one of the dependencies below changes.
  return useMemo(() => {
    // Enter alone goes back to where the user was, not to where some agent was last at work.
    const shown = listShownSessionIds().map(sessionValue)
    // Sessions that are not shown share the place behind the last one, and since sorting is stable
    // they keep their order among themselves. With a and b shown, the list c, b, d, a becomes a,
    // b, c, d.
    const placeOf = ({ value }: PaletteEntry) => (shown.includes(value) ? shown.indexOf(value) : shown.length)
    // The session on screen is left out, as going to it would change nothing. Without one the
    // value is "session:null", and the comparison takes no real session away.
    const others = sessions.filter(({ value }) => value !== sessionValue(currentSessionId))
    const recent = others.toSorted((one, other) => placeOf(one) - placeOf(other)).slice(0, mostRecent)
    const offered: PaletteSection[] = [
      { id: 'recentSessions', entries: recent },
      { id: 'commands', entries: commands.filter(({ isSecondary }) => !isSecondary).map(toEntry) },
      { id: 'moreCommands', entries: commands.filter(({ isSecondary }) => isSecondary).map(toEntry) },
    ]
    // Here primary and secondary commands form one section, so that they compete by score alone.
    // Splitting them would give each half its own rank and its own limit of hits.
    const searched: PaletteSection[] = [
      { id: 'commands', entries: commands.map(toEntry) },
      { id: 'sessions', entries: sessions },
      { id: 'projects', entries: projects },
      { id: 'settings', entries: settings.map(toEntry) },
    ]
    // Only the offered sections lose their empty ones here. A search drops the sections without a
    // hit by itself.
    return { offered: offered.filter(({ entries }) => entries.length > 0), searched }
  }, [commands, settings, toEntry, sessions, projects, currentSessionId])
}

/** The settings are there by the time that somebody has typed a word. */
function useSettings(): readonly PaletteCommand[] {
  const load = usePaletteCommands((state) => state.loadSettings)
  const [settings, setSettings] = useState<readonly PaletteCommand[]>([])
  // `void` keeps the promise from React, which expects an effect to return a cleanup function or
  // nothing. If loading fails, the list stays empty and the palette works without settings.
  useEffect(() => void load().then(setSettings, () => {}), [load])
  return settings
}

/**
 * Gives back a function instead of rows, so that commands and settings can both use it. It stays
 * the same until the language, the shortcuts or the kind of window change, and only then does it
 * make the caller build its rows anew.
 */
function useCommandEntry(): (command: PaletteCommand) => PaletteEntry {
  const { t } = useI18n()
  const overrides = useUIStore((state) => state.shortcutOverrides)
  // The hook stands on the left so that it runs at every drawing. Behind `&&` it could be skipped,
  // and React needs the same hooks in the same order each time.
  const isInBrowserTab = !useInstalledAppMode() && isWebRuntime()
  return useMemo(
    () =>
      ({ id, title, icon, detail, keywords, shortcutId, run }) => {
        // An icon is either a name or a component. JSX takes a lower-case tag for an HTML element,
        // hence the capital.
        const Mark = icon
        // Stays empty for a command without a shortcut, and then the row shows no keys.
        const binding = shortcutId && getShortcutBinding(shortcutId, overrides)
        // With some keys a browser opens a window of its own.
        const isUsable = binding && !(isInBrowserTab && isBrowserReservedBinding(binding))
        // Settings get the prefix "command:" as well, so the id of a setting must differ from that
        // of every command, or two rows would share a value.
        return {
          value: `command:${id}`,
          title: title(t),
          detail: detail?.(t),
          keywords: keywords?.(t),
          icon: typeof Mark === 'string' ? <Icon name={Mark} className={iconClass} /> : <Mark className={iconClass} />,
          keys: isUsable ? formatShortcutBinding(binding) : undefined,
          run,
        }
      },
    [t, overrides, isInBrowserTab],
  )
}

// ---- places

function sessionValue(sessionId: string | null): string {
  // The one place where this value is made: rows, shown sessions and the current session must all
  // pass through it to be comparable.
  return `session:${sessionId}`
}

function useSessionEntries(): readonly PaletteEntry[] {
  const { t } = useI18n()
  const sessions = useGlobalSessions((state) => state.activeSessions)
  const projects = useProjectsStore((state) => state.projects)
  const compareFirst = useOpeningOrder(() => listOpenableSessions(sessions))
  return useMemo(() => {
    return describeSessions(listOpenableSessions(sessions).sort(compareFirst), projects, t)
  }, [sessions, compareFirst, projects, t])
}

/**
 * The finder is made once for the whole list and then asked for each session. A title of blanks
 * counts as none. The relative time is worked out here, so it stands still until the rows are
 * built again.
 */
function describeSessions(sessions: readonly SessionRecord[], projects: readonly ProjectRecord[], t: Translate): PaletteEntry[] {
  const findProject = createProjectFinder(projects)
  return sessions.map((session) => ({
    value: sessionValue(session.id),
    title: session.title.trim() || t('commandPalette.session.untitled'),
    detail: describePlace(projectDisplayLabel(findProject(session)), formatRelativeTimeCompact(sessionActivityTime(session))),
    icon: sessionIcon,
    run: () => chooseSession(session),
  }))
}

/** The marks keep a name in Arabic or Hebrew from turning the time round. */
function describePlace(project: string | undefined, time: string): string {
  // Without a project the time stands alone, with no dot before it.
  return project ? `\u2068${project}\u2069 · ${time}` : time
}

/**
 * The home folder goes into both the label and the path, so the rows are built again once it
 * changes. A project without a label gets an empty title, since a row needs a string.
 */
function useProjectEntries(): readonly PaletteEntry[] {
  const projects = useProjectsStore((state) => state.projects)
  const home = useDirectoryStore((state) => state.homeDirectory)
  return useMemo(
    () =>
      projects.map((project) => ({
        value: `project:${project.id}`,
        title: projectDisplayLabel(project, home) ?? '',
        detail: formatPathForDisplay(project.path, home),
        icon: <ProjectIconImage project={project} className="size-4 shrink-0 rounded-sm" fallback={folderIcon} />,
        run: () => openProject(project),
      })),
    [projects, home],
  )
}
