/*
 * Serves the file and git routes for a single folder from a process of its own. The folder and the
 * data directory come as arguments, the secret as an environment variable. From these it builds
 * the services that the two rooms get, puts the check of the secret before their routes, and at
 * last prints its port as a line of JSON, by which startAgent in space-process.js learns where it
 * listens.
 */
import { serve } from '@hono/node-server'
import { Hono } from 'hono'
import { openVariables } from '../../config/environment-variables'
import { filesRoom } from '../../files/routes'
import { createWorkspace } from '../../files/workspace'
import { IdentityBook } from '../../git/identities/identity-book'
import { gitRoom } from '../../git/routes'
import { SshKeyStore } from '../../git/ssh/ssh-key-store'
import { Worktrees } from '../../git/worktrees/worktrees'
import { HttpFailure } from '../../http/failure'
import type { Environment } from '../../environment'
import type { AllServices } from '../../services'
import { AccountBook } from '../../source-control/accounts'
import { BindingBook } from '../../source-control/bindings'

/**
 * Answers the calls about files and git within a space, as the server does outside. It runs in the container: whatever an agent has
 * left in a repository there, it can start no program on the user's machine.
 */
async function main(): Promise<void> {
  const [folder = '/', dataDirectory = '/tmp'] = process.argv.slice(2)
  const { SPACE_FILES_SECRET: secret } = process.env
  // Taken out once it is read, so that programs started from here with this environment do not
  // inherit it.
  delete process.env.SPACE_FILES_SECRET
  const environment = { dataDirectory, workingDirectory: folder, port: 0, openCodeUrl: null } as Environment
  // Warnings go to standard error, because standard output is searched for the line with the port.
  const log = { info: () => {}, warn: (...words: unknown[]) => console.error(...words) }
  const settings = { read: () => ({ projects: [{ id: 'space', path: folder }] }), change: async () => {}, onChange: () => () => {} }
  const accounts = await AccountBook.open(environment)
  // The cast hides what is left out: a room that reads a service not set here finds undefined at
  // run time, and the compiler will not tell.
  const services = {
    environment,
    log,
    settings,
    accounts,
    bindings: await BindingBook.open(dataDirectory, accounts),
    sshKeys: await SshKeyStore.open(dataDirectory),
    identities: await IdentityBook.open(dataDirectory),
    variables: await openVariables(dataDirectory),
    sessions: { knownDirectories: () => [folder] },
    notices: { publish() {} },
    terminals: { listCommandsBelow: async () => [], closeBelow: async () => {} },
  } as unknown as AllServices
  // These two are given the services object itself, so they can only be made once it exists.
  services.workspace = createWorkspace(services)
  services.worktrees = await Worktrees.open(services)

  const http = new Hono()
  http.onError((error) => {
    // A failure meant for the caller keeps its own status. Anything else is logged here, and the
    // caller only gets a general 500.
    if (error instanceof HttpFailure) return error.toResponse()
    log.warn(error)
    return new HttpFailure(500, 'Something went wrong in the space.').toResponse()
  })
  // Programs in the space could reach this port, and have no business here.
  http.use(async ({ req }, next) => {
    if (req.header('authorization') !== `Bearer ${secret}`) throw new HttpFailure(401, 'This is for the server alone.')
    await next()
  })
  // Hono runs handlers in the order of their registration, so the rooms must come after the check
  // above. Sockets that a room wants to register are dropped.
  for (const enter of [filesRoom, gitRoom]) enter({ http, socket() {} }, services)
  // Port 0 lets the system choose a free one. The line, such as {"port":40123}, is printed only
  // once the server listens.
  serve({ fetch: http.fetch, port: 0, hostname: '127.0.0.1' }, ({ port }) => console.log(JSON.stringify({ port })))
}

void main()
