/*
 * Starts an SSH server on this computer with a fresh key pair, and lends a page the functions that
 * open and close tunnels to it. Each tunnel is an `ssh` process filed under its local port, the
 * number that the page gets back and hands in again to close it. `stop` ends the tunnels and the
 * server and removes the folder with the key.
 */
import type { Page } from '@playwright/test'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { type AddressInfo, createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import ssh2 from 'ssh2'
import { startSshServer } from '../server/git/ssh/test-ssh-server'
import type { SshClient } from '../src/entries/hosts/desktop/ssh-commands'

/** A machine that lets somebody in over SSH. `command`: how to get there; a page needs the SSH client of this one for it. */
export async function startSshMachine() {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-ssh-'))
  const keys = ssh2.utils.generateKeyPairSync('ed25519')
  const key = join(folder, 'key')
  // OpenSSH refuses a private key that other users may read.
  await writeFile(key, keys.private, { mode: 0o600 })
  const server = await startSshServer([keys.public])
  const forwards = new Map<number, ChildProcess>()
  const client: SshClient = {
    async __morvalenOpenSsh(command, port) {
      const localPort = await findFreePort()
      const forward = [
        '-N',
        '-L',
        `127.0.0.1:${localPort}:127.0.0.1:${port}`,
        '-o',
        'ExitOnForwardFailure=yes',
        '-o',
        'PermitLocalCommand=yes',
        '-o',
        'LocalCommand=echo open',
      ]
      // The command is cut at its spaces and loses its first word, which `spawn` names itself. No
      // argument in it may therefore contain a space.
      const ssh = spawn('ssh', [...forward, ...command.split(' ').slice(1)], { stdio: ['ignore', 'pipe', 'pipe'] })
      forwards.set(localPort, ssh)
      const refusal = text(ssh.stderr)
      // `LocalCommand` prints a word once the connection stands, so the first output means
      // success. If the login or the forwarding fails, the process closes without it, and what it
      // wrote to stderr becomes the error.
      const hasOpened = await Promise.race([once(ssh.stdout, 'data').then(() => true), once(ssh, 'close').then(() => false)])
      if (!hasOpened) throw new Error((await refusal).trim())
      return localPort
    },
    async __morvalenCloseSsh(localPort) {
      forwards.get(localPort)?.kill()
    },
  }
  const settings = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR', 'BatchMode=yes', 'IdentitiesOnly=yes']
  return {
    command: `ssh -F /dev/null ${settings.map((setting) => `-o ${setting}`).join(' ')} -p ${server.port} -i ${key} ada@127.0.0.1`,
    async lendClient(page: Page) {
      for (const [name, run] of Object.entries(client)) await page.exposeFunction(name, run)
    },
    async stop() {
      for (const ssh of forwards.values()) ssh.kill()
      await server.close()
      await rm(folder, { recursive: true, force: true })
    },
  }
}

export type SshMachine = Awaited<ReturnType<typeof startSshMachine>>

async function findFreePort(): Promise<number> {
  const server = createServer()
  // Port 0 lets the system choose. The listener has to be gone before the number is returned,
  // because `ssh` binds the port itself.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const { port } = server.address() as AddressInfo
  await once(server.close(), 'close')
  return port
}
