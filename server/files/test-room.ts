/*
 * Starts a real server for tests and returns helpers that call it over HTTP or work on its disk.
 * Settings live in memory, while accounts, keys and the like are opened in a data folder on the
 * temporary disk. The services are gathered first, then the workspace and what is built after it
 * are added to the same object, and only then does the listener get its app. Whoever opens a room
 * has to close it, or the port and the folder stay behind.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { openAuthority } from '../access/authority'
import { KnowledgeDesk } from '../automation/knowledge'
import { openVariables } from '../config/environment-variables'
import { IdentityBook } from '../git/identities/identity-book'
import { SshKeyStore } from '../git/ssh/ssh-key-store'
import { runTestGit } from '../git/test-git'
import { Worktrees } from '../git/worktrees/worktrees'
import { createApp } from '../http/app'
import { listen } from '../http/listener'
import { createOriginRules } from '../http/origin-rules'
import type { Environment } from '../environment'
import type { AllServices, AnyRoom, Services } from '../services'
import { AccountBook } from '../source-control/accounts'
import { BindingBook } from '../source-control/bindings'
import { openTraces } from '../storage/traces'
import { filesRoom, previewFilesRoom } from './routes'
import { createWorkspace } from './workspace'

/** For tests: rooms on a port of their own, over a temporary disk with one registered project. */
export async function serveTestRoom(rooms: AnyRoom[] = [filesRoom], more: Partial<Services> = {}, open: AnyRoom[] = []) {
  // The temporary folder may itself be reached through a link. The workspace compares resolved
  // paths, so the tests need the resolved one as well.
  const disk = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-files-')))
  const project = join(disk, 'project')
  const outside = join(disk, 'outside')
  // The outside folder lies beside the project and is not registered, so it serves as a place the
  // workspace does not contain.
  for (const folder of [project, outside]) mkdirSync(folder)

  const stored: Record<string, unknown> = { projects: [{ id: 'p', path: project }] }
  const listeners = new Set<(keys: ReadonlySet<string>) => void>()
  const environment = {
    dataDirectory: join(disk, 'data'),
    workingDirectory: project,
    port: 0,
    openCodeUrl: null,
    uiPassword: null,
  } as unknown as Environment
  const log = { info: () => {}, warn: () => {} }
  await openTraces(environment.dataDirectory, log)
  const accounts = await AccountBook.open(environment)
  const settings = {
    read: () => stored,
    // The patch replaces whole top-level keys and is stored before anybody is told, so a listener
    // that reads the settings at once sees the new values. The workspace forgets its known folders
    // this way when the projects change.
    change: async (patch: Record<string, unknown>) => {
      Object.assign(stored, patch)
      for (const tell of listeners) tell(new Set(Object.keys(patch)))
    },
    onChange: (listener: (keys: ReadonlySet<string>) => void) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  // What a test passes in more replaces the entries above it. The bindings keep the accounts
  // opened here, and the three services assigned below overwrite any that were passed.
  const services = {
    environment,
    accounts,
    bindings: await BindingBook.open(environment.dataDirectory, accounts),
    sshKeys: await SshKeyStore.open(environment.dataDirectory),
    identities: await IdentityBook.open(environment.dataDirectory),
    log,
    authority: await openAuthority({ environment, settings, serverId: 'test', log }),
    sessions: { knownDirectories: () => [] as string[], metadata: () => ({}) },
    terminals: { closeBelow: async () => {} },
    variables: await openVariables(join(disk, 'data')),
    settings,
    ...more,
  } as unknown as AllServices
  // The workspace takes settings and sessions from the finished object, replacements included, and
  // subscribes to the settings at once.
  services.workspace = createWorkspace(services)
  services.knowledge = new KnowledgeDesk(services)
  services.worktrees = await Worktrees.open(services)

  // Port 0 lets the system choose a free port, so rooms can run side by side.
  const listener = await listen('127.0.0.1', 0)
  const rules = createOriginRules({ allowedOrigins: [], boundName: '127.0.0.1', machineName: 'workshop' })
  const table = { open: [previewFilesRoom, ...open], guarded: rooms }
  listener.serve(
    createApp(services, rules, table, () => {}),
    { upgrade: () => {} } as never,
  )
  const origin = `http://127.0.0.1:${listener.port}`

  // The query is encoded here, but the path is used as given.
  function address(path: string, query: Record<string, string> = {}): string {
    return `${origin}${path}?${new URLSearchParams(query)}`
  }

  return {
    disk,
    project,
    outside,
    services,
    port: listener.port,
    get: (path: string, query?: Record<string, string>, init?: RequestInit) => fetch(address(path, query), init),
    // Bytes are sent unchanged, anything else as JSON.
    post: (path: string, body: object | Uint8Array<ArrayBuffer>, query?: Record<string, string>) =>
      fetch(address(path, query), { method: 'POST', body: body instanceof Uint8Array ? body : JSON.stringify(body) }),
    /** Any call with JSON both ways. */
    async call<Answer>(method: string, path: string, query?: Record<string, string>, body?: object) {
      // The answer is always parsed as JSON, so a call that answers with a file or nothing needs
      // get or post instead.
      const response = await fetch(address(path, query), { method, body: body && JSON.stringify(body) })
      return { status: response.status, body: (await response.json()) as Answer & { error?: string; code?: string } }
    },
    /** Writes files below the temporary disk: path and content. */
    put(files: Record<string, string | Uint8Array>) {
      for (const [path, content] of Object.entries(files)) {
        // Missing parent folders are made on the way, and a file that exists is overwritten.
        mkdirSync(dirname(join(disk, path)), { recursive: true })
        writeFileSync(join(disk, path), content)
      }
    },
    // Name and address are given with each call, so commits work on a machine where git has no
    // identity set.
    git: (folder: string, ...args: string[]) => runTestGit(folder, '-c', 'user.name=Test', '-c', 'user.email=test@example.org', ...args),
    async close() {
      // The listener goes first, so that no new call meets a half-deleted disk.
      await listener.close()
      rmSync(disk, { recursive: true, force: true })
    },
  }
}

export type TestRoom = Awaited<ReturnType<typeof serveTestRoom>>
