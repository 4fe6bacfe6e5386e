import { connect } from 'node:net'
import type { Duplex } from 'node:stream'
import { createWebSocketStream } from 'ws'
import { portTunnelPath } from '../../src/contract/browser-control'
import type { Routes, Services } from '../services'

/**
 * A socket that leads to a port of this machine or of an isolated space, for what a desktop application shows of it. The ports of this
 * server and of OpenCode stay closed: whoever comes from this machine itself may be trusted there without a word.
 */
export function enterPortTunnel(
  { socket }: Pick<Routes, 'socket'>,
  { environment, openCode, spaces }: Pick<Services, 'environment' | 'openCode' | 'spaces'>,
): void {
  socket(portTunnelPath, (window, { url }) => {
    const port = Number(url.searchParams.get('port'))
    const spaceId = url.searchParams.get('spaceId')
    const isPort = Number.isInteger(port) && port > 0 && port < 65_536
    // A space has ports of its own, which are not these.
    if (!isPort || (!spaceId && (port === environment.port || port === openCode.state().port)))
      return window.close(1008, 'Nothing leads there')
    const stream = createWebSocketStream(window)
    const refuse = () => window.close(1011, 'Nothing answers there')
    const lead = (program: Duplex) => {
      program.on('error', refuse).on('close', () => program.readableEnded || refuse())
      stream.on('error', () => program.destroy())
      window.on('close', () => program.destroy())
      if (window.readyState === window.OPEN) stream.pipe(program).pipe(stream)
      else program.destroy()
    }
    stream.on('error', () => {})
    if (spaceId) void spaces.connect(spaceId, port).then(lead, refuse)
    else lead(connect({ host: 'localhost', port, autoSelectFamily: true }))
  })
}
