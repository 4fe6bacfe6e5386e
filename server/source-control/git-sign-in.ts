import { createHash } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type AccountRef, instanceKey } from '../../src/contract/source-control'
import { writeFileSafely } from '../storage/json-file'

// Git asks a credential helper for user and password. Ours prints a file that only the user can read: hooks inherit the
// environment, and other users of the machine see the arguments.

function fileOf(dataDirectory: string, account: AccountRef): string {
  const name = createHash('sha256')
    .update(`${instanceKey(account)} ${account.accountId}`)
    .digest('hex')
    .slice(0, 24)
  return join(dataDirectory, 'git-sign-ins', name)
}

export async function writeSignIn(
  dataDirectory: string,
  account: AccountRef,
  { user, token }: { user: string; token: string },
): Promise<string> {
  if (/[\r\n\0]/.test(user + token)) throw new Error('This token can’t be handed to git.')
  const file = fileOf(dataDirectory, account)
  await writeFileSafely(file, `username=${user}\npassword=${token}\n`)
  return file
}

export function forgetSignIn(dataDirectory: string, account: AccountRef): Promise<void> {
  return rm(fileOf(dataDirectory, account), { force: true })
}

export function signInVariables(origin: string, file: string): Record<string, string> {
  const settings = [
    // The machine's own helpers would answer first, and keep what is not theirs.
    ['credential.helper', ''],
    [`credential.${origin}.helper`, '!f() { test "$1" = get && cat "$MORVALEN_SIGN_IN"; }; f'],
    // Else git first tries without it, and a ~/.netrc would answer that with somebody else's name.
    [`http.${origin}.proactiveAuth`, 'basic'],
  ]
  return {
    MORVALEN_SIGN_IN: file,
    GIT_CONFIG_COUNT: String(settings.length),
    ...Object.fromEntries(
      settings.flatMap(([name, value], index) => [
        [`GIT_CONFIG_KEY_${index}`, name],
        [`GIT_CONFIG_VALUE_${index}`, value],
      ]),
    ),
  }
}
