/*
 * Ties a client to GitHub's functions and offers them as a `Hosting`, so that callers needn't know
 * which host they talk to. Most methods only pass the client along. Diffs and files are read right
 * here, because their answers are plain text and not JSON for a form to check.
 */
import type { HostClient } from '../host-client'
import type { Hosting } from '../hosting'
import { diffTooLarge } from '../outcomes'
import { act, findDone } from './actions'
import { readChecks } from './checks'
import { listBranches, listLabels, listReviewers, pathOf, readFacts } from './choices'
import { readDetail } from './detail'
import { readReferences } from './lists'
import { findPulls, readStates } from './states'

export function githubHosting(client: HostClient): Hosting {
  return {
    readReferences: (repository, query) => readReferences(client, repository, query),
    readDetail: (item) => readDetail(client, item),
    async readDiff(item) {
      // It is the address of the pull request itself. The `accept` header makes GitHub send the
      // diff instead of JSON.
      const answer = await client.ask(`${pathOf(item)}/pulls/${item.number}`, { accept: 'application/vnd.github.diff' })
      // GitHub writes no diff of more than 20,000 lines or 300 files.
      if (answer.status === 406) throw diffTooLarge(client.name)
      client.requireSuccess(answer)
      return answer.body.toString('utf8')
    },
    async readFile(repository, { path, ref }) {
      // Encodes each segment by itself, so the slashes between them remain: `docs/a b.md` becomes
      // `docs/a%20b.md`.
      const place = path.split('/').map(encodeURIComponent).join('/')
      const address = `${pathOf(repository)}/contents/${place}?${new URLSearchParams({ ref })}`
      // Asks for the content as it is, where the default would be JSON with the content in base64.
      const answer = await client.ask(address, { accept: 'application/vnd.github.raw+json' })
      client.requireSuccess(answer)
      // Bytes that aren't valid UTF-8 turn into replacement characters, so a binary file doesn't
      // survive this.
      return answer.body.toString('utf8')
    },
    readChecks: (item) => readChecks(client, item),
    readFacts: (repository) => readFacts(client, repository),
    listBranches: (repository, query) => listBranches(client, repository, query),
    listLabels: (repository, query) => listLabels(client, repository, query),
    listReviewers: (repository, query) => listReviewers(client, repository, query),
    readStates: (items) => readStates(client, items),
    findPulls: (repository, branches) => findPulls(client, repository, branches),
    act: (repository, action) => act(client, repository, action),
    findDone: (repository, action, since) => findDone(client, repository, action, since),
  }
}
