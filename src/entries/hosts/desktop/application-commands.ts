/*
 * Answers commands about programs, folders, restarts and updates with made-up results. Whether a
 * program opens is decided by a look into `installedApps`, and an update is a series of timed
 * events. Direct answers are returned by the handlers; icons and progress follow later through
 * `sendHostEvent`.
 */
import { z } from 'zod'
import { pause } from '../../../lib/pause'
import { sendHostEvent } from '../test-controls'
import { beginChosenMode } from './client-mode'
import { command, type Commands } from './command'

// Other programs and folders of the computer, and the shell as a program: updates and restarts.

const installedApps = ['Finder', 'Terminal', 'Visual Studio Code', 'Zed']

const aPath = { path: z.string().min(1) }
/**
 * Serves three commands alike: it grants the path it is given and returns it unchanged. An empty
 * path fails in the schema before this runs.
 */
const allowFolder = command(aPath, ({ path }) => ({ success: true, path }))

/**
 * The mode must be stored before the reload, because the page reads it when it starts. If
 * `beginChosenMode` throws, no reload follows.
 */
const startAnew = command({}, async () => {
  await beginChosenMode()
  location.reload()
  return { started: true }
})

export const applicationCommands: Commands = {
  desktop_get_installed_apps: command({ apps: z.array(z.string()), force: z.literal(true).optional() }, ({ apps }) => {
    // Filtering the fixed list keeps its order and drops names it doesn't hold.
    const installed = installedApps.filter((name) => apps.includes(name))
    // The reply leaves first, without icons and marked as stale; a second later the event brings
    // the same names with them.
    setTimeout(() => {
      sendHostEvent(
        'morvalen:installed-apps-updated',
        installed.map((name) => ({ name, iconDataUrl: iconFor(name) })),
      )
    }, 1000)
    return { apps: installed.map((name) => ({ name })), hasCache: true, isCacheStale: true }
  }),
  desktop_open_in_app: command({ ...aPath, appId: z.string(), appName: z.string() }, ({ appName }) => ({
    opened: installedApps.includes(appName),
  })),
  desktop_open_path: command({ ...aPath, appName: z.string().optional() }, ({ appName }) => ({
    opened: appName === undefined || installedApps.includes(appName),
  })),
  desktop_request_folder_access: allowFolder,
  desktop_start_folder_access: allowFolder,
  desktop_stop_folder_access: allowFolder,

  desktop_restart_app: startAnew,
  desktop_restart_to_update: startAnew,
  desktop_collect_local_diagnostics: command({}, () => ({ events: [], coverage: [] })),
  desktop_download_and_install_update: command({}, async () => {
    // Makes ten steps of 300,000 with a pause before each, about three seconds in all. The last
    // step equals `total`, which `<=` lets through.
    const total = 3_000_000
    sendProgress('Started', { contentLength: total })
    for (let downloaded = total / 10; downloaded <= total; downloaded += total / 10) {
      await pause(300)
      sendProgress('Progress', { downloaded, total })
    }
    sendProgress('Finished')
    return null
  }),
}

function sendProgress(event: string, data?: Record<string, number>): void {
  sendHostEvent('morvalen:update-progress', { event, data })
}

function iconFor(name: string): string {
  // The length decides the hue, so a name keeps its colour: `Zed` gives 141, and `Terminal` gives
  // 376, which wraps to 16.
  const hue = (name.length * 47) % 360
  const square = `<rect width="32" height="32" rx="7" fill="hsl(${hue} 40% 50%)"/>`
  const icon = `<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32">${square}</svg>`
  return `data:image/svg+xml,${encodeURIComponent(icon)}`
}
