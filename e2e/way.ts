import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

/** A way to the server that can be cut like a network cable. */
export async function openWay(target: number) {
  const sockets = new Set<Socket>()
  const relay = createServer((incoming) => {
    const outgoing = connect(target, '127.0.0.1')
    for (const socket of [incoming, outgoing]) {
      sockets.add(socket)
      socket.on('error', () => {}).on('close', () => {
        incoming.destroy()
        outgoing.destroy()
        sockets.delete(socket)
      })
    }
    incoming.pipe(outgoing).pipe(incoming)
  })
  const listen = async (port: number) => {
    relay.listen(port, '127.0.0.1')
    await once(relay, 'listening')
  }
  await listen(0)
  const { port } = relay.address() as AddressInfo
  return {
    address: `http://localhost:${port}`,
    async cut() {
      const closed = once(relay, 'close')
      relay.close()
      for (const socket of sockets) socket.destroy()
      await closed
    },
    /** The open connections fall silent without ending, as those of a machine that sleeps. New ones work. */
    stall() {
      for (const socket of sockets) socket.unpipe().resume()
    },
    mend: () => listen(port),
  }
}
