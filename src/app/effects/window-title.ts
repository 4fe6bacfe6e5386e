/*
 * Composes the title from the active project, the label of the server and the product name, and
 * writes it to the document and, except on macOS, to the desktop window. The label exists only in
 * the desktop shell; there it is read at the start, whenever the runtime endpoint changes and
 * whenever the window gets the focus. These readings are asynchronous and may overtake each other,
 * so only the newest may set the label.
 */
import { useEffect, useState } from 'react'
import { isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { setDesktopWindowTitle } from '../../runtime/desktop-windows'
import { onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { isDesktopShell } from '../../runtime/platform'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'

const productName = 'Morvalen'
const longestPart = 80

/** "harbor-api · build server · Morvalen" */
function composeWindowTitle(project: string | null, instance: string | null): string {
  // Missing parts become empty strings and are dropped before the product name is added: null and
  // 'build server' give "build server · Morvalen", and without both the product name stands alone.
  return [project, instance].map(cleanForTitle).filter(Boolean).concat(productName).join(' · ')
}

/** One line without control characters: the system draws this text, and draws it as it stands. */
function cleanForTitle(text: string | null): string {
  const line = (text ?? '').replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\s]+/gu, ' ').trim()
  // The ellipsis counts towards the limit: 81 characters become 79 and the ellipsis, 80 together.
  // A space left at the cut is removed, which makes the result shorter still.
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
      // If reading 1 answers after reading 2 has begun, 1 no longer equals newest and its result
      // is dropped, so an older server can't replace the current one.
      const own = newest
      const found = await readInstanceLabel()
      if (own === newest) setLabel(found)
    }
    void update()
    const stopListening = onRuntimeEndpointChanged(() => void update())
    window.addEventListener('focus', update)
    return () => {
      // No reading has this number, so one that is still under way sets nothing after the unmount.
      newest = Infinity
      stopListening()
      window.removeEventListener('focus', update)
    }
  }, [])
  return label
}

async function readInstanceLabel(): Promise<string | null> {
  // This comes before the imports, so the desktop's own server never loads the code for hosts.
  if (isDesktopLocalRuntime()) return null
  const [{ readDesktopHosts }, { initialLocalOrigin, resolveCurrentInstance, withLocalInstance }] = await Promise.all([
    import('../../runtime/hosts/desktop-hosts'),
    import('../../runtime/hosts/instances'),
  ])
  // A failed reading counts as an empty list of hosts without an origin, and the default then
  // supplies the origin. The title thus stays usable without the list.
  const { hosts, localOrigin = initialLocalOrigin() } = await readDesktopHosts().catch(() => ({ hosts: [], localOrigin: undefined }))
  const { id, label } = resolveCurrentInstance(withLocalInstance(hosts, localOrigin))
  return id === 'local' ? null : label
}
