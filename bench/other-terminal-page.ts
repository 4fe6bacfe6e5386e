/*
 * Connects a bare xterm.js terminal to a shell of the server and times commands in it. `open`
 * creates the shell over HTTP, fetches a token and attaches through a WebSocket. `run` types
 * through that connection and watches the screen for the result. Both use the same two variables,
 * so `open` must have finished before the first `run`.
 */
import { WebglAddon } from '@xterm/addon-webgl'
import { Terminal } from '@xterm/xterm'
import {
  type CreateTerminal,
  type TerminalMessage,
  type TerminalRequest,
  terminalSocketPath,
  terminalTokenScope,
} from '../src/contract/terminal'
import { windowHeader } from '../src/contract/window-header'

export type OtherTerminalPage = { open: typeof open; run: typeof run }

/** Output is confirmed in pieces of at least so many characters. */
const confirmedAtOnce = 64 * 1024

let terminal: Terminal
let type: (text: string) => void

/** A shell of this server in a terminal that has nothing of ours. */
async function open(request: CreateTerminal, isFast: boolean, fontSize: number): Promise<void> {
  const { id, cols, rows } = request
  terminal = new Terminal({ cols, rows, fontSize, scrollback: 10_000 })
  terminal.open(document.body)
  if (isFast) terminal.loadAddon(new WebglAddon())

  const headers = { 'content-type': 'application/json', [windowHeader]: '1' }
  await fetch('/api/terminal', { method: 'POST', headers, body: JSON.stringify(request) })
  const answer = await fetch(`/auth/url-token?scope=${terminalTokenScope}`, { method: 'POST', headers })
  const { token } = (await answer.json()) as { token: string }
  // Replacing the first `http` also turns `https` into `wss`. The token is in the address because
  // a browser lets no script set headers on a WebSocket.
  const socket = new WebSocket(`${location.origin.replace('http', 'ws')}${terminalSocketPath}?mv_url_token=${token}`)
  await new Promise((resolve) => socket.addEventListener('open', resolve))
  const send = (message: TerminalRequest) => socket.send(JSON.stringify(message))
  let unconfirmed = 0
  socket.addEventListener('message', ({ data }) => {
    const message = JSON.parse(String(data)) as TerminalMessage
    const text = message.t === 'output' ? message.d : ''
    // The callback runs once xterm.js has processed the text, so nothing is confirmed before that.
    // Two outputs of 40,000 characters make 80,000, which is over 65,536, and are confirmed
    // together.
    terminal.write(text, () => {
      unconfirmed += text.length
      if (unconfirmed < confirmedAtOnce) return
      send({ t: 'read', s: id, n: unconfirmed })
      unconfirmed = 0
    })
  })
  // Comes after the listener is in place, so that no output is missed.
  send({ t: 'attach', s: id })
  type = (text) => send({ t: 'write', s: id, d: text, cols, rows })
}

/** Answers the time until a line that begins like this is painted. */
function run(command: string, end: string): Promise<number> {
  const began = performance.now()
  type(`${command}\r`)
  return new Promise((resolve) => {
    const watch = terminal.onRender(() => {
      const { baseY, length } = terminal.buffer.active
      // From `baseY` on are the lines of the screen, without those that have scrolled off. A line
      // already standing there counts too, so `end` must fit none of them.
      const lines = Array.from({ length: length - baseY }, (_, row) => terminal.buffer.active.getLine(baseY + row)?.translateToString())
      if (!lines.some((line) => line?.startsWith(end))) return
      watch.dispose()
      setTimeout(() => resolve(performance.now() - began))
    })
  })
}

Object.assign(window, { other: { open, run } satisfies OtherTerminalPage })
