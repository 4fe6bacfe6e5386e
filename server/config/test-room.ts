import { Hono } from 'hono'
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { createWorkspace } from '../files/workspace'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { configRoom } from './routes'

type Answer = { status: number; body: Record<string, unknown> }

/**
 * For tests: the calls of this room for a user with a home and one project, both in a temporary folder. OpenCode answers
 * what `openCode` holds for a path.
 */
export function openTestRoom() {
  const disk = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-config-')))
  const project = join(disk, 'project')
  mkdirSync(join(project, '.git'), { recursive: true })
  const variables = { HOME: process.env.HOME, USERPROFILE: process.env.USERPROFILE, XDG_CONFIG_HOME: process.env.XDG_CONFIG_HOME }
  Object.assign(process.env, { HOME: disk, USERPROFILE: disk, XDG_CONFIG_HOME: join(disk, 'config') })

  const openCode: Record<string, unknown> = {}
  const settings: Record<string, unknown> = { projects: [{ id: 'p', path: project }] }
  const services = {
    environment: { dataDirectory: join(disk, 'data'), workingDirectory: project, openCodeUrl: null },
    log: { info: () => {}, warn: () => {} },
    sessions: { knownDirectories: () => [] as string[] },
    settings: { read: () => settings, onChange: () => () => {} },
    stream: { publish: () => {} },
    tasks: async () => ({ list: () => [] }),
    routing: { renameAgent: async () => {} },
    queues: { sessionIds: () => [] },
    openCode: {
      state: () => ({}),
      onEvent: () => () => {},
      request: async (path: string) => {
        // This one has no envelope.
        if (path === '/api/config' && path in openCode) return Response.json(openCode[path])
        return path in openCode ? Response.json({ data: openCode[path] }) : Response.json({ message: 'Unknown' }, { status: 404 })
      },
    },
  } as unknown as Services
  services.workspace = createWorkspace(services)
  const http = new Hono().notFound(() => new HttpFailure(404, 'Nothing').toResponse())
  http.onError((error) => (error instanceof HttpFailure ? error : new HttpFailure(500, error.message)).toResponse())
  configRoom({ http, socket: () => {} }, services)

  return {
    disk,
    project,
    openCode,
    settings,
    services,
    userConfig: join(disk, 'config', 'opencode'),
    /** A call about the project; `directory` null: about the user's own configuration. */
    async call(method: string, path: string, body?: object, directory: string | null = project): Promise<Answer> {
      const headers = directory === null ? undefined : { 'x-opencode-directory': encodeURIComponent(directory) }
      const response = await http.request(path, { method, headers, body: body && JSON.stringify(body) })
      const text = await response.text()
      return { status: response.status, body: text ? JSON.parse(text) : null }
    },
    /** Writes a file below the temporary disk. */
    put(path: string, content: string | Uint8Array): void {
      mkdirSync(dirname(join(disk, path)), { recursive: true })
      writeFileSync(join(disk, path), content)
    },
    read: (path: string) => readFileSync(join(disk, path), 'utf8'),
    close() {
      for (const [name, value] of Object.entries(variables)) {
        if (value === undefined) delete process.env[name]
        else process.env[name] = value
      }
      rmSync(disk, { recursive: true, force: true })
    },
  }
}

export type TestRoom = ReturnType<typeof openTestRoom>
