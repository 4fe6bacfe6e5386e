import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { generateKeyPairSync } from 'node:crypto'
import { type AddressInfo, connect } from 'node:net'
import ssh2 from 'ssh2'

const hostKey = generateKeyPairSync('rsa', {
  modulusLength: 2048,
  privateKeyEncoding: { type: 'pkcs1', format: 'pem' },
  publicKeyEncoding: { type: 'pkcs1', format: 'pem' },
})

/**
 * For tests: an ssh server on this machine that lets git in and leads to its other ports, with these public keys and no others.
 * `hasShell`: it runs all commands.
 */
export async function startSshServer(allowed: string[], { hasShell = false, port: wantedPort = 0 } = {}) {
  /** The fingerprints of the keys that were offered. */
  const offered: string[] = []
  const clients = new Set<ssh2.Connection>()
  const server = new ssh2.Server({ hostKeys: [hostKey.privateKey] }, (client) => {
    clients.add(client)
    client.on('error', () => {}).on('close', () => clients.delete(client))
    client.on('authentication', (context) => {
      if (context.method !== 'publickey') return context.reject(['publickey'])
      const key = context.key.data.toString('base64')
      offered.push(key)
      const known = allowed.find((line) => line.split(' ')[1] === key)
      const parsed = known && ssh2.utils.parseKey(known)
      if (!parsed || parsed instanceof Error) return context.reject(['publickey'])
      if (context.signature && context.blob && parsed.verify(context.blob, context.signature, context.hashAlgo) !== true)
        return context.reject()
      context.accept()
    })
    client.on('tcpip', (accept, reject, { destPort }) => {
      const far = connect(destPort, '127.0.0.1')
      far.once('error', reject)
      far.once('connect', () => {
        far.off('error', reject)
        const near = accept()
        for (const end of [near, far]) end.on('error', () => [near, far].forEach((side) => side.destroy()))
        near.pipe(far).pipe(near)
      })
    })
    client.on('session', (accept) => {
      let hasTerminal = false
      const session = accept()
      session.on('pty', (acceptTerminal) => {
        hasTerminal = true
        acceptTerminal()
      })
      session.on('exec', (acceptCommand, reject, { command }) => {
        const [, service, path] = /^git-(upload-pack|receive-pack) '(.+)'$/.exec(command) ?? []
        const isGit = service !== undefined && path !== undefined
        if (!isGit && !hasShell) return reject()
        const channel = acceptCommand()
        const line = hasTerminal ? ['script', '--quiet', '--return', '--command', command, '/dev/null'] : ['sh', '-c', command]
        const [program = '', ...args] = isGit ? ['git', service, path] : line
        const child = spawn(program, args)
        child.stderr.pipe(channel.stderr)
        child.stdin.on('error', () => {})
        channel
          .on('error', () => {})
          .on('close', () => child.stdin.end())
          .pipe(child.stdin)
        child.stdout.pipe(channel, { end: false })
        child.on('close', (code) => {
          channel.exit(code ?? 1)
          channel.end()
        })
      })
    })
  })
  await once(server.listen(wantedPort, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  return {
    port,
    offered,
    /** Ends all connections, and takes no new ones until `comeBack`. */
    async vanish() {
      const isClosed = once(server.close(), 'close')
      clients.forEach((client) => client.end())
      await isClosed
    },
    comeBack: () => once(server.listen(port, '127.0.0.1'), 'listening'),
    close: () => new Promise<void>((resolve) => server.close(() => resolve())),
  }
}
