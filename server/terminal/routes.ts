/*
 * Connects the HTTP routes and the socket of the terminals to the `terminals` service, which holds
 * the state; nothing is kept here. Bodies are checked against a schema before a terminal is
 * created, and answers carry only the `info` of a terminal. Live output and typing do not pass
 * through these routes but through the socket.
 */
import type { z } from 'zod'
import {
  createTerminalSchema,
  type terminalCommandsSchema,
  terminalSocketPath,
  type ShellInfo,
  type TerminalInfo,
} from '../../src/contract/terminal'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { findVariablesFor } from '../projects/project-variables'
import type { Room } from '../services'
import { listShells } from './shells'
import { serveTerminals } from './terminal-socket'

/** Shells and commands of the user in real terminals. */
export const terminalRoom: Room<'terminals'> = ({ http, socket }, services) => {
  const { terminals } = services
  socket(terminalSocketPath, (window) => serveTerminals(window, terminals))

  http.post('/api/terminal', async ({ req }) => {
    const request = await readBody(req.raw, createTerminalSchema)
    const variables = (await findVariablesFor(services, request.cwd)) ?? {}
    return answerJson((await terminals.create(request, variables)).info satisfies TerminalInfo)
  })
  http.get('/api/terminal', ({ req }) => {
    // An empty `cwd` counts like a missing one.
    const listed: TerminalInfo[] = terminals.list(req.query('cwd') || undefined).map(({ info }) => info)
    return answerJson({ terminals: listed })
  })
  http.get('/api/terminal/shells', () => {
    // The path of the shell stays on the server: a window chooses by id.
    const shells: ShellInfo[] = listShells().map(({ id, name }) => ({ id, name }))
    return answerJson({ shells })
  })
  http.post('/api/terminal/touch', () => {
    terminals.touch()
    return answerJson({})
  })

  /** Of one terminal, of those in and below a folder, or of all. */
  http.get('/api/terminal/commands', async ({ req }) => {
    const folder = req.query('below')
    const id = req.query('id')
    // With both parameters given, `id` wins and `below` is ignored.
    const commands = await (id ? terminals.listCommandsIn(id) : terminals.listCommandsBelow(folder))
    return answerJson({ commands } satisfies z.output<typeof terminalCommandsSchema>)
  })

  http.post('/api/terminal/:id/stop', async ({ req }) => {
    // The answer waits until the stop has settled, unlike the one for closing below.
    await terminals.stop(req.param('id'))
    return answerJson({})
  })
  http.delete('/api/terminal/:id', ({ req }) => {
    // Not awaited: the answer does not tell that the terminal is gone already.
    void terminals.close(req.param('id'))
    return answerJson({})
  })
}
