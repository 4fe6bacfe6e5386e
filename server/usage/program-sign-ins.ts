import { readFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { z } from 'zod'
import type { Access } from './limit-services'

// Providers without keys of their own for this are asked with the sign-in that their program keeps on this machine. It is only
// read, each time anew: the program renews it, and signing out there holds here, too.

const claudeFile = z.object({ claudeAiOauth: z.object({ accessToken: z.string().min(1), expiresAt: z.number().nullish() }) })
const codexFile = z.object({ tokens: z.object({ access_token: z.string().min(1), account_id: z.string().nullish() }) })

export async function readSignIn(program: 'claude' | 'codex'): Promise<Access | 'expired' | 'signed-out'> {
  const folder =
    program === 'claude' ? process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude') : process.env.CODEX_HOME || join(homedir(), '.codex')
  try {
    const content: unknown = JSON.parse(await readFile(join(folder, program === 'claude' ? '.credentials.json' : 'auth.json'), 'utf8'))
    if (program === 'codex') {
      const { access_token: token, account_id: account } = codexFile.parse(content).tokens
      return { token, ...(account && { account }) }
    }
    const { accessToken: token, expiresAt } = claudeFile.parse(content).claudeAiOauth
    return expiresAt && expiresAt < Date.now() ? 'expired' : { token }
  } catch {
    return 'signed-out'
  }
}

/** On a Mac, Claude Code keeps its sign-in in the keychain, where others don't get at it. */
export function canReadSignIn(program: 'claude' | 'codex'): boolean {
  return program !== 'claude' || process.platform !== 'darwin'
}
