import type { GitRemote } from '../../../src/contract/git-network'
import type { Transport } from '../../../src/contract/source-control'
import type { Services } from '../../services'
import type { Checkout } from '../checkout'
import { addressesOf, readRemotes } from './remotes'

export type Credentials = Pick<Services, 'accounts' | 'bindings' | 'sshKeys'>

/**
 * How a transfer learns whom it signs in as: variables for every git command that talks to this remote. None of them holds a
 * secret. Rejects with a sentence for the user when what was chosen for the repository can't be used any more; nothing else
 * takes its place.
 */
export async function credentialVariables(services: Credentials, checkout: Checkout, remote: string): Promise<Record<string, string>> {
  const transport = await services.bindings.transportOf(checkout, remote)
  if (transport.transport !== 'ssh') return signInVariables(services, transport, [])
  const found = (await readRemotes(checkout.root)).find(({ name }) => name === remote)
  return signInVariables(services, transport, found ? addressesOf(found) : [])
}

/** The remotes, and what the user has chosen about the sign-in there. */
export async function describeRemotes({ bindings }: Pick<Credentials, 'bindings'>, checkout: Checkout): Promise<GitRemote[]> {
  const [remotes, binding] = await Promise.all([readRemotes(checkout.root), bindings.read(checkout)])
  const modes = new Map(binding.remotes.map(({ name, mode }) => [name, mode]))
  return remotes.map((remote) => {
    const mode = modes.get(remote.name)
    return { ...remote, ...(mode === 'anonymous' && { isReadOnly: true }) }
  })
}

/** The same for addresses that no repository knows yet. */
export async function signInVariables(
  { accounts, sshKeys }: Omit<Credentials, 'bindings'>,
  transport: Transport,
  addresses: readonly string[],
): Promise<Record<string, string>> {
  switch (transport.transport) {
    case 'https':
      return accounts.gitVariables(transport.credentialAccount)
    case 'ssh':
      return { GIT_SSH_COMMAND: await sshKeys.commandFor(transport.sshCredentialId, addresses), GIT_SSH_VARIANT: 'ssh' }
    case 'anonymous':
      return anonymous
    case 'system':
      return {}
  }
}

const anonymous = {
  GIT_ASKPASS: '',
  SSH_ASKPASS: '',
  GIT_CONFIG_COUNT: '3',
  GIT_CONFIG_KEY_0: 'credential.helper',
  GIT_CONFIG_VALUE_0: '',
  GIT_CONFIG_KEY_1: 'http.extraHeader',
  GIT_CONFIG_VALUE_1: '',
  GIT_CONFIG_KEY_2: 'protocol.ssh.allow',
  GIT_CONFIG_VALUE_2: 'never',
}
