import { join } from 'node:path'
import { z } from 'zod'
import { gitIdentitySchema, type GitIdentity } from '../../../src/contract/git-identities'
import { HttpFailure } from '../../http/failure'
import { JsonFile } from '../../storage/json-file'

const mostIdentities = 200

/** What the other rooms know of the identities. */
export type GitIdentityList = {
  /** Throws when it has been deleted. */
  require(id: string): GitIdentity
}

export class IdentityBook implements GitIdentityList {
  private constructor(private readonly file: JsonFile<GitIdentity[]>) {}

  static async open(dataDirectory: string): Promise<IdentityBook> {
    return new IdentityBook(
      await JsonFile.open<GitIdentity[]>(join(dataDirectory, 'git-identities.json'), [], z.array(gitIdentitySchema).parse),
    )
  }

  get all(): readonly GitIdentity[] {
    return this.file.value
  }

  require(id: string): GitIdentity {
    const identity = this.all.find((other) => other.id === id)
    if (!identity) throw new HttpFailure(404, 'This identity has been deleted.', { code: 'gone' })
    return identity
  }

  /** A known one keeps its place. */
  async save(identity: GitIdentity): Promise<void> {
    await this.file.change((all) => {
      const position = all.findIndex(({ id }) => id === identity.id)
      if (position < 0 && all.length >= mostIdentities) throw new HttpFailure(409, 'There are too many identities. Delete one first.')
      return position < 0 ? [...all, identity] : all.with(position, identity)
    })
  }

  async remove(id: string): Promise<void> {
    await this.file.change((all) => all.filter((other) => other.id !== id))
  }
}
