import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

/** A way to the server that can be cut like a network cable. */
export async function openWay(first: number) {
  let target = first
  const sockets = new Set<Socket>()
  const webSockets = new Set<Socket>()
  const unheard = new Set<Socket>()
  let isSilent = false
  const relay = createServer((incoming) => {
    if (isSilent) return void unheard.add(incoming.on('error', () => {}).pause())
    const outgoing = connect(target, '127.0.0.1')
    for (const socket of [incoming, outgoing]) {
      sockets.add(socket)
      socket
        .on('error', () => {})
        .on('close', () => {
          incoming.destroy()
          outgoing.destroy()
          sockets.delete(socket)
        })
    }
    incoming.once('data', (head) => {
      if (/^upgrade: websocket/im.test(String(head))) webSockets.add(incoming).add(outgoing)
    })
    incoming.pipe(outgoing).pipe(incoming)
  })
  const listen = async (port: number) => {
    relay.listen(port, '127.0.0.1')
    await once(relay, 'listening')
  }
  await listen(0)
  const { port } = relay.address() as AddressInfo
  const stall = () => {
    for (const socket of sockets) {
      if (webSockets.has(socket)) socket.unpipe().resume()
      else socket.destroy()
    }
  }
  return {
    address: `http://localhost:${port}`,
    async cut() {
      const closed = once(relay, 'close')
      relay.close()
      for (const socket of [...sockets, ...unheard]) socket.destroy()
      await closed
    },
    /** As after a sleep: web sockets have fallen silent without ending, other connections the browser closes. New ones work. */
    stall,
    /** As in another network: nobody answers, and nobody says so. Answers how to come back. */
    leave() {
      isSilent = true
      stall()
      return () => {
        isSilent = false
        for (const socket of unheard) socket.destroy()
        unheard.clear()
      }
    },
    /** `next`: another server answers at the address now. */
    mend(next = target) {
      target = next
      return listen(port)
    },
  }
}
