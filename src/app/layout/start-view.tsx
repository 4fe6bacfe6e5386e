/*
 * Offers the known projects and, below them, names the server and the agent behind this window.
 * Nothing is drawn until the project store has its snapshot from the server, so that an empty list
 * is not taken for having no projects. Choosing a row makes that project the active one. The
 * agent's details are read separately after connecting and are added to the footer when they
 * arrive; the rest does not wait for them.
 */
import { useEffect, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import { openCodeInfo } from '../../contract/access'
import { openCodeCompatibility } from '../../contract/opencode'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { getApiBaseUrl } from '../../runtime/endpoint'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { pageOrigin } from '../../runtime/server-address'
import { useDirectoryStore } from '../../sessions/directory-store'
import { setActiveProject } from '../../sessions/open-projects'
import { iconBackgroundForColor, projectIconNames, resolveProjectColor } from '../../sessions/project-appearance'
import { ProjectIconImage } from '../../sessions/project-icon-image'
import { projectDisplayName } from '../../sessions/project-records'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects-store'
import { Icon } from '../../ui/icon'

/** Stands where the chat will be: which projects there are, and what this window is connected to. */
export function StartView() {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  // Tells "no projects" from "not known yet"; without it the text for an empty list could flash up
  // at the start.
  const isLoaded = useProjectsStore((state) => state.hasServerSnapshot)
  return (
    <div className="flex min-h-0 grow flex-col items-center justify-center overflow-y-auto px-7 pt-11 pb-[10vh]">
      {isLoaded && (
        <>
          <h1 className="text-center text-title font-semibold tracking-tight text-balance">
            {t(projects.length > 0 ? 'layout.start.chooseProject' : 'layout.start.ready')}
          </h1>
          {projects.length > 0 ? (
            <ul className="mt-4.5 min-h-16 w-full max-w-116 overflow-y-auto rounded-xl border bg-elevated p-1.5">
              {projects.map((project) => (
                <ProjectRow key={project.id} project={project} />
              ))}
            </ul>
          ) : (
            <p className="mt-1 text-muted-foreground">{t('layout.start.noProjects')}</p>
          )}
          <Connection />
        </>
      )}
    </div>
  )
}

function ProjectRow({ project }: { project: ProjectRecord }) {
  const home = useDirectoryStore((state) => state.homeDirectory)
  // Selects a boolean, so that a change of the active project renders only the two rows concerned
  // and not the whole list.
  const isActive = useProjectsStore((state) => state.activeProjectId === project.id)
  return (
    <li>
      <button
        type="button"
        aria-current={isActive || undefined}
        className="flex h-8 w-full items-center gap-2 rounded-md px-2 text-start hover:bg-hover active:bg-active aria-[current]:bg-selection"
        onClick={() => setActiveProject(project.id)}
      >
        <ProjectMark project={project} />
        <span className="shrink-0 grow font-medium">
          <bdi>{project.label || projectDisplayName(project.path, home)}</bdi>
        </span>
        <span dir="ltr" className="truncate text-meta text-muted-foreground">
          {formatPathForDisplay(project.path, home)}
        </span>
      </button>
    </li>
  )
}

/** The project's image or symbol, else the first letter of its name. */
function ProjectMark({ project }: { project: ProjectRecord }) {
  const name = project.label || projectDisplayName(project.path)
  // A project without an icon, or with one the table does not have, finds nothing here and gets
  // its letter: "notes" shows "N".
  const symbol = projectIconNames[project.icon ?? '']
  // A null colour becomes undefined, which leaves the property out of the style. The background of
  // the class then shows, where an inline one would cover it.
  const style = { color: resolveProjectColor(project.color) ?? undefined, background: iconBackgroundForColor(project.color) ?? undefined }
  return (
    <ProjectIconImage
      project={project}
      className="size-4 shrink-0 rounded-sm"
      fallback={
        <span aria-hidden="true" className="grid size-4 shrink-0 place-items-center rounded-sm bg-active text-micro font-semibold" style={style}>
          {symbol ? <Icon name={symbol} className="size-3" /> : name.charAt(0).toUpperCase()}
        </span>
      }
    />
  )
}

type Agent = { isDemonstration: boolean; version: string }

function Connection() {
  const { t } = useI18n()
  const agent = useAgent()
  const server = (getApiBaseUrl() || pageOrigin()).replace(/^https?:\/\//, '')
  return (
    <footer className="mt-4 max-w-116 text-center text-meta text-muted-foreground">
      <p>
        {t('layout.start.connected', { server })}
        {agent && ` · ${t(agent.isDemonstration ? 'layout.start.demonstrationAgent' : 'layout.start.agent', { version: agent.version })}`}
      </p>
      {agent?.isDemonstration && <p>{t('layout.start.demonstrationNote')}</p>}
    </footer>
  )
}

/**
 * Gives null until the first answer has come. After a lost connection the last answer stays, and
 * the next connection reads again and replaces it.
 */
function useAgent(): Agent | null {
  const isConnected = useConfigStore((state) => state.isConnected)
  const [agent, setAgent] = useState<Agent | null>(null)
  useEffect(() => {
    if (!isConnected) return undefined
    // Taken before the request goes out, so that an answer can be held against the runtime it was
    // asked of. An answer that comes after a switch to another is dropped.
    const runtime = captureRuntime()
    // The second guard, for this effect alone: the cleanup clears it when the connection changes
    // or the view goes. The request itself runs on, but its answer is no longer stored.
    let isWanted = true
    readAgent().then(
      (answer) => isWanted && runtime.isCurrent() && setAgent(answer),
      // Which agent it is matters less than that the window works.
      () => {},
    )
    return () => {
      isWanted = false
    }
  }, [isConnected])
  return agent
}

async function readAgent(): Promise<Agent> {
  // Both requests start together, and Promise.all keeps the order of the paths whichever answers
  // first, so the names on the left must stay in that order. If one fails, the whole reading fails
  // and no half-filled agent is shown.
  const [compatibility, info] = await Promise.all(['/api/opencode/compatibility', '/api/info'].map(async (path) => {
    const response = await runtimeFetch(path)
    // An error status still comes as a response, so it has to be turned into a failure here before
    // its body is read as an answer.
    if (!response.ok) throw new Error(`${path} answered ${response.status}`)
    return response.json() as Promise<unknown>
  }))
  // Just the value 'bundled' marks a demonstration; other installations count as ordinary agents.
  return {
    isDemonstration: openCodeCompatibility.parse(compatibility).installation === 'bundled',
    version: openCodeInfo.parse(info).version,
  }
}
