import type { GrantRequest } from '../../src/contract/spaces'
import { outerVariables } from '../processes/outer-variables'
import type { SpaceRecord } from './space-book'
import { SpaceError } from './space-error'

type Grant = SpaceRecord['grants'][number]

/** The keys of the spaces. Those that were typed are in no file, and go with the run of their space. */
export class SpaceKeys {
  /** By space and grant. */
  readonly #typed = new Map<string, ReadonlyMap<string, string>>()

  /** Answers what may be written down of it. */
  give(spaceId: string, request: GrantRequest): Grant {
    const { provider, kind, source } = request
    const id = `${kind}:${provider}`
    const variable = request.kind === 'model' ? request.variable : `PROVIDER_KEY_${provider.toUpperCase().replace(/[^A-Z0-9]/g, '_')}`
    const address = request.kind === 'custom' ? request.address : undefined
    if (source.kind === 'typed') {
      this.#typed.set(spaceId, new Map(this.#typed.get(spaceId)).set(id, source.value))
      return { id, kind, provider, variable, address, source: { kind: 'typed' } }
    }
    if (source.kind !== 'env') return { id, kind, provider, variable, address, source }
    const { name } = source
    if (!outerVariables()[name]) throw new SpaceError('env_missing', `The server has no variable ${name} in its environment.`)
    return { id, kind, provider, variable, source: { kind: 'env', name } }
  }

  /** By the variables in which the programs of the space look for them. */
  read({ id, grants }: SpaceRecord): Record<string, string> {
    return Object.fromEntries(
      grants.flatMap((grant) => {
        const key = this.#find(id, grant)
        return key === undefined ? [] : [[grant.variable, key]]
      }),
    )
  }

  /** The grants that have to be given again. */
  listMissing({ id, grants }: SpaceRecord): string[] {
    const isKeptHere = ({ source: { kind } }: Grant) => kind === 'env' || kind === 'typed'
    return grants.filter((grant) => isKeptHere(grant) && this.#find(id, grant) === undefined).map((grant) => grant.id)
  }

  #find(spaceId: string, { id, source }: Grant): string | undefined {
    return source.kind === 'env' ? outerVariables()[source.name ?? ''] : this.#typed.get(spaceId)?.get(id)
  }

  forget(spaceId: string): void {
    this.#typed.delete(spaceId)
  }
}
