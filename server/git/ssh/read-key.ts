import { createHash } from 'node:crypto'
import { runSsh } from './run-ssh'

type ReadKey = { fingerprint: string; comment: string } | { problem: 'passphrase' | 'unreadable' | 'no-ssh' }

/** Reads a private key's own public half: the file beside it may belong to another one. */
export async function readKey(path: string): Promise<ReadKey> {
  const { isFine, isMissing, output, messages } = await runSsh('ssh-keygen', ['-y', '-P', '', '-f', path])
  if (isMissing) return { problem: 'no-ssh' }
  const [kind, key, ...comment] = output.trim().split(' ')
  if (!isFine || !kind || !key) return { problem: /passphrase/i.test(messages) ? 'passphrase' : 'unreadable' }
  return { fingerprint: fingerprintOf(key), comment: comment.join(' ') }
}

/** As ssh and the hosting services write it. */
export function fingerprintOf(publicKey: string): string {
  return `SHA256:${createHash('sha256').update(Buffer.from(publicKey, 'base64')).digest('base64').replace(/=+$/, '')}`
}
