import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { generateKeyPairSync } from 'node:crypto'
import { type AddressInfo, connect } from 'node:net'
import ssh2 from 'ssh2'

const hostKey = generateKeyPairSync('rsa', { modulusLength: 2048, privateKeyEncoding: { type: 'pkcs1', format: 'pem' }, publicKeyEncoding: { type: 'pkcs1', format: 'pem' } })

/** For tests: an ssh server on this machine that lets git in and leads to its other ports, with these public keys and no others. */
export async function startSshServer(allowed: string[]) {
  /** The fingerprints of the keys that were offered. */
  const offered: string[] = []
  const server = new ssh2.Server({ hostKeys: [hostKey.privateKey] }, (client) => {
    client.on('error', () => {})
    client.on('authentication', (context) => {
      if (context.method !== 'publickey') return context.reject(['publickey'])
      const key = context.key.data.toString('base64')
      offered.push(key)
      const known = allowed.find((line) => line.split(' ')[1] === key)
      const parsed = known && ssh2.utils.parseKey(known)
      if (!parsed || parsed instanceof Error) return context.reject(['publickey'])
      if (context.signature && context.blob && parsed.verify(context.blob, context.signature, context.hashAlgo) !== true) return context.reject()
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
    client.on('session', (accept) => accept().on('exec', (acceptCommand, reject, { command }) => {
      const [, service, path] = /^git-(upload-pack|receive-pack) '(.+)'$/.exec(command) ?? []
      if (!service || !path) return reject()
      const channel = acceptCommand()
      const git = spawn('git', [service, path])
      git.stderr.pipe(channel.stderr)
      channel.pipe(git.stdin)
      git.stdout.pipe(channel, { end: false })
      git.on('close', (code) => {
        channel.exit(code ?? 1)
        channel.end()
      })
    }))
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  return { port: (server.address() as AddressInfo).port, offered, close: () => new Promise<void>((resolve) => server.close(() => resolve())) }
}
