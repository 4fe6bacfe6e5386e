import { connect } from 'node:net'
import { createWebSocketStream } from 'ws'
import { portTunnelPath } from '../../src/contract/browser-control'
import type { Routes, Services } from '../services'

/**
 * A socket that leads to a port of this machine, for what a desktop application elsewhere shows of it. The ports of this server and of
 * OpenCode stay closed: whoever comes from this machine itself may be trusted there without a word.
 */
export function enterPortTunnel({ socket }: Pick<Routes, 'socket'>, { environment, openCode }: Pick<Services, 'environment' | 'openCode'>): void {
  socket(portTunnelPath, (window, { url }) => {
    const port = Number(url.searchParams.get('port'))
    const isOpen = Number.isInteger(port) && port > 0 && port < 65_536 && port !== environment.port && port !== openCode.state().port
    // A space has ports of its own, which are not these.
    if (!isOpen || url.searchParams.get('spaceId')) return window.close(1008, 'Nothing leads there')
    const program = connect({ host: 'localhost', port, autoSelectFamily: true })
    const stream = createWebSocketStream(window)
    stream.pipe(program).pipe(stream)
    program.on('error', () => window.close(1011, 'Nothing answers there'))
    stream.on('error', () => program.destroy())
    window.on('close', () => program.destroy())
  })
}
