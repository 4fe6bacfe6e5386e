import { z } from 'zod'
import type { HostClient } from '../host-client'
import type { Hosting } from '../hosting'
import { act, findDone } from './actions'
import { readChecks } from './checks'
import { describeReviewer, readDetail } from './detail'
import { readReferences } from './lists'
import { readFacts } from './projects'
import { label, pathOf, user } from './references'
import { findPulls, readStates } from './states'

export function gitlabHosting(client: HostClient): Hosting {
  return {
    readReferences: (repository, query) => readReferences(client, repository, query),
    readDetail: (item) => readDetail(client, item),
    async readDiff(item) {
      const files = await client.readAll(`${pathOf(item)}/merge_requests/${item.number}/diffs`, diffFile)
      return files.map(writeDiff).join('')
    },
    readChecks: (item) => readChecks(client, item),
    readFacts: (repository) => readFacts(client, repository),
    listBranches: async (repository) =>
      (await client.readAll(`${pathOf(repository)}/repository/branches`, z.object({ name: z.string() }), 30)).map(({ name }) => name),
    listLabels: (repository) => client.readAll(`${pathOf(repository)}/labels`, label),
    listReviewers: async (repository) => (await client.readAll(`${pathOf(repository)}/members/all`, user)).map(describeReviewer),
    readStates: (items) => readStates(client, items),
    findPulls: (repository, branches) => findPulls(client, repository, branches),
    act: (repository, action) => act(client, repository, action),
    findDone: (repository, action, since) => findDone(client, repository, action, since),
  }
}

const diffFile = z.object({
  old_path: z.string(),
  new_path: z.string(),
  a_mode: z.string().nullish(),
  b_mode: z.string().nullish(),
  diff: z.string(),
  new_file: z.boolean(),
  renamed_file: z.boolean(),
  deleted_file: z.boolean(),
})

/** GitLab leaves out the lines that git puts before the changes of a file. */
function writeDiff({ old_path, new_path, a_mode, b_mode, diff, new_file, renamed_file, deleted_file }: z.output<typeof diffFile>): string {
  const head = [
    `diff --git a/${old_path} b/${new_path}`,
    new_file && `new file mode ${b_mode ?? '100644'}`,
    deleted_file && `deleted file mode ${a_mode ?? '100644'}`,
    renamed_file && `rename from ${old_path}\nrename to ${new_path}`,
    diff && `--- ${new_file ? '/dev/null' : `a/${old_path}`}\n+++ ${deleted_file ? '/dev/null' : `b/${new_path}`}`,
  ]
  return `${head.filter(Boolean).join('\n')}\n${diff && !diff.endsWith('\n') ? `${diff}\n` : diff}`
}
