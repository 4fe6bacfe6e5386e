/*
 * Answers a POST by showing a path in the file manager of the machine on which the server runs.
 * The path is parsed, looked up in the workspace and found on disk before any program starts. Each
 * platform has its own program, and a false result becomes a 501.
 */
import type { Hono } from 'hono'
import { execFile } from 'node:child_process'
import { lstat } from 'node:fs/promises'
import { dirname, sep } from 'node:path'
import { filePathRequestSchema } from '../../src/contract/files'
import { toFileUrl } from '../../src/lib/paths'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { findInWorkspace } from './access'
import { fileCall } from './file-failures'
import { readPath } from './paths'
import type { Workspace } from './workspace'

export function enterRevealCall(http: Hono, workspace: Workspace): void {
  http.post(
    '/api/fs/reveal',
    fileCall(async (context) => {
      const path = readPath((await readBody(context.req.raw, filePathRequestSchema)).path)
      await findInWorkspace(workspace, path)
      // Rejects for a missing path, which Windows would otherwise report as shown.
      await lstat(path)
      if (!(await reveal(path))) throw new HttpFailure(501, 'This machine has no file manager to show the file in.')
      return answerJson({ success: true })
    }),
  )
}

/** Shows the path selected in the file manager, and never opens the file itself. */
async function reveal(path: string): Promise<boolean> {
  if (process.platform === 'darwin') return run('open', ['-R', path])
  if (process.platform === 'win32') {
    // The file manager reports failure whatever it does.
    await run('explorer.exe', [`/select,${path.replaceAll('/', sep)}`])
    return true
  }
  if (!process.env.DISPLAY && !process.env.WAYLAND_DISPLAY) return false
  // The fallback gets the parent folder, `/a` for `/a/b.txt`, because xdg-open would open the file
  // itself.
  return (await showInFileManager(path)) || run('xdg-open', [dirname(path)])
}

/** The message that the file managers of Linux desktops understand. A comma would begin a second address. */
function showInFileManager(path: string): Promise<boolean> {
  const manager = 'org.freedesktop.FileManager1'
  // With `--print-reply` dbus-send waits for the answer, so a failed call is noticed and the
  // fallback can run.
  const message = ['--session', '--print-reply', `--dest=${manager}`, '/org/freedesktop/FileManager1', `${manager}.ShowItems`]
  return run('dbus-send', [...message, `array:string:${toFileUrl(path)}`, 'string:'])
}

function run(program: string, args: string[]): Promise<boolean> {
  // A missing program, a failing exit code and the timeout all give false.
  return new Promise((resolve) => execFile(program, args, { timeout: 10_000, windowsHide: true }, (error) => resolve(!error)))
}
