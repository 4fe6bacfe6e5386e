import { translateNow } from '../../i18n/translate-now'
import { isRecord } from '../../lib/is-record'
import { getRuntimeApis } from '../../runtime/apis'
import { invokeDesktopCommand, isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { serverFolders } from '../../runtime/files/server-folders'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { addProject, addProjects } from '../../sessions/projects/open-projects'
import type { ProjectRecord } from '../../sessions/projects/projects-store'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'

// Each answers whether there is a new project now, and tells the user when there is none.

export function addFolder(path: string, { create = false } = {}): Promise<boolean> {
  return add([path], async (assertCurrent) => {
    if (create) await serverFolders.createProject(path)
    // A path may be confirmed before its listing has come. This fails when it names no folder.
    else await getRuntimeApis()?.files?.listDirectory(path)
    assertCurrent()
    const project = await addProject(path)
    return project ? [project] : []
  })
}

export function addFolders(paths: readonly string[]): Promise<boolean> {
  return add(paths, async () => {
    const added = await addProjects(paths)
    if (added.length > 0) toast.success(translateNow('directoryExplorerDialog.toast.addedProjects', { count: added.length }))
    return added
  })
}

async function add(paths: readonly string[], work: (assertCurrent: () => void) => Promise<ProjectRecord[]>): Promise<boolean> {
  const runtime = captureRuntime()
  try {
    for (const path of paths) await requestFolderAccess(path)
    runtime.assertCurrent()
    const [first] = await work(runtime.assertCurrent)
    if (first) {
      openNewSessionDraft({ target: 'project', selectedProjectId: first.id, directoryOverride: first.path })
      // On a phone the list of sessions lies over it.
      useUIStore.getState().setSessionSwitcherOpen(false)
    } else {
      const description = translateNow('directoryExplorerDialog.toast.selectValidDirectoryPath')
      toast.error(translateNow('directoryExplorerDialog.toast.failedToAddProject'), { description })
    }
    return Boolean(first)
  } catch (error) {
    const description = explainFailure(error, translateNow('directoryExplorerDialog.toast.unknownError'))
    if (runtime.isCurrent()) toast.error(translateNow('directoryExplorerDialog.toast.failedToSelectDirectory'), { description })
    return false
  }
}

/** Some systems let the desktop shell into a folder only after they have asked the user. A shell that needs not ask says nothing. */
async function requestFolderAccess(path: string): Promise<void> {
  if (!isDesktopLocalRuntime()) return
  for (const command of ['desktop_request_folder_access', 'desktop_start_folder_access']) {
    const answer = await invokeDesktopCommand(command, { path }).catch(() => null)
    if (isRecord(answer) && answer.success === false) throw new Error(translateNow('directoryExplorerDialog.toast.accessDenied'))
  }
}
