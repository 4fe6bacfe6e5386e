import { useEffect, useState } from 'react'
import { isRecord } from '../../lib/is-record'
import { invokeDesktopCommand, isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { setDesktopWindowTitle } from '../../runtime/desktop-windows'
import { getApiBaseUrl, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { readHostText } from '../../runtime/host-globals'
import { isDesktopShell } from '../../runtime/platform'
import { originOf, pageOrigin } from '../../runtime/server-address'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'

const productName = 'Morvalen'
const longestPart = 80

/** "harbor-api · build server · Morvalen" */
function composeWindowTitle(project: string | null, instance: string | null): string {
  return [project, instance].map(cleanForTitle).filter(Boolean).concat(productName).join(' · ')
}

/** One line without control characters: the system draws this text, and draws it as it stands. */
function cleanForTitle(text: string | null): string {
  const line = (text ?? '').replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\s]+/gu, ' ').trim()
  return line.length > longestPart ? `${line.slice(0, longestPart - 1).trimEnd()}…` : line
}

/** Names the window after its project, and in the desktop shell after the server when that isn't the desktop's own. */
export function useWindowTitle(): void {
  const project = useProjectsStore(({ projects, activeProjectId }) => {
    const active = projects.find(({ id }) => id === activeProjectId)
    return active ? projectName(active) : null
  })
  const title = composeWindowTitle(project, useInstanceLabel())
  useEffect(() => {
    document.title = title
    // The titles of macOS windows are drawn by the page.
    if (!/Macintosh|Mac OS X/.test(navigator.userAgent)) void setDesktopWindowTitle(title)
  }, [title])
}

function useInstanceLabel(): string | null {
  const [label, setLabel] = useState<string | null>(null)
  useEffect(() => {
    if (!isDesktopShell()) return
    let newest = 0
    const update = async () => {
      newest += 1
      const own = newest
      const found = await readInstanceLabel()
      if (own === newest) setLabel(found)
    }
    void update()
    const stopListening = onRuntimeEndpointChanged(() => void update())
    window.addEventListener('focus', update)
    return () => {
      newest = Infinity
      stopListening()
      window.removeEventListener('focus', update)
    }
  }, [])
  return label
}

async function readInstanceLabel(): Promise<string | null> {
  const server = originOf(getApiBaseUrl() || pageOrigin())
  if (isDesktopLocalRuntime() || server === originOf(readHostText('__MORVALEN_LOCAL_ORIGIN__') || pageOrigin())) return null
  const answer = await invokeDesktopCommand('desktop_hosts_get').catch(() => null)
  const hosts = isRecord(answer) && Array.isArray(answer.hosts) ? answer.hosts.filter(isRecord) : []
  const isServer = (address: unknown) => typeof address === 'string' && originOf(address) === server
  const host = hosts.find(({ url, apiUrl }) => isServer(apiUrl) || isServer(url))
  return (typeof host?.label === 'string' && host.label.trim()) || 'Instance'
}
