/*
 * Offers GitLab through the common `Hosting` interface by binding one client to the functions that
 * do the work. Larger tasks are handed on to their own modules, while files, branches, labels,
 * members and diffs are handled here. A diff is taken whole from the server when possible;
 * otherwise it is put together from the files' separate changes, with the headers git would write
 * and a mark where changes were left out.
 */
import { z } from 'zod'
import type { HostClient } from '../host-client'
import { leftOutMark, writePath } from '../../../../src/lib/patched-files'
import type { Hosting, NumberedItem } from '../hosting'
import { act, findDone } from './actions'
import { readChecks } from './checks'
import { describeReviewer, readDetail, readStats } from './detail'
import { readReferences } from './lists'
import { readFacts } from './projects'
import { label, pathOf, user } from './references'
import { findPulls, readStates } from './states'

export function gitlabHosting(client: HostClient): Hosting {
  return {
    readReferences: (repository, query) => readReferences(client, repository, query),
    readDetail: (item) => readDetail(client, item),
    readDiff: (item) => readDiff(client, item),
    async readFile(repository, { path, ref }) {
      // The file's path has to be a single URL segment, so "src/a.ts" is sent as "src%2Fa.ts".
      // Unencoded slashes would address a different route.
      const address = `${pathOf(repository)}/repository/files/${encodeURIComponent(path)}/raw?${new URLSearchParams({ ref })}`
      const answer = await client.ask(address, { accept: 'text/plain' })
      // `ask` may answer with a status other than success, as the check in `readDiff` also shows.
      // Without this check the body of an error would be returned as the file's text.
      client.requireSuccess(answer)
      return answer.body.toString('utf8')
    },
    readChecks: (item) => readChecks(client, item),
    readFacts: (repository) => readFacts(client, repository),
    listBranches: async (repository, query) => {
      const path = `${pathOf(repository)}/repository/branches${searchFor(query)}`
      return (await client.readAll(path, z.object({ name: z.string() }), query ? 1 : 30)).map(({ name }) => name)
    },
    listLabels: (repository, query) => client.readAll(`${pathOf(repository)}/labels${searchFor(query)}`, label, query ? 1 : undefined),
    listReviewers: async (repository, query) => {
      // An empty query stays an empty string, so the path gets no question mark and the members
      // are listed unfiltered.
      const words = query && `?${new URLSearchParams({ query })}`
      return (await client.readAll(`${pathOf(repository)}/members/all${words}`, user)).map(describeReviewer)
    },
    readStates: (items) => readStates(client, items),
    findPulls: (repository, branches) => findPulls(client, repository, branches),
    act: (repository, action) => act(client, repository, action),
    findDone: (repository, action, since) => findDone(client, repository, action, since),
  }
}

/**
 * "fix a" becomes "?search=fix+a"; an empty search adds nothing to the path.
 */
const searchFor = (search: string) => search && `?${new URLSearchParams({ search })}`

async function readDiff(client: HostClient, item: NumberedItem): Promise<string> {
  const path = `${pathOf(item)}/merge_requests/${item.number}`
  // It may be too long for this program.
  const whole = await client.ask(`${path}/raw_diffs`, { accept: 'text/plain' }).catch(() => null)
  // A rejected request and any status but 200 both lead to the slower way below.
  if (whole?.status === 200) return whole.body.toString('utf8')
  // Older servers only have it by files, and leave out what is large or comes late.
  const [files, { files: stats }] = await Promise.all([client.readAll(`${path}/diffs`, diffFile, 50), readStats(client, item)])
  // Paths whose line counts are above zero. An empty diff is marked as left out only if its file
  // is among them: a pure rename has 0 + 0 lines and gets no mark. Both names are compared, since
  // the statistics give a single path per file.
  const changed = new Set(stats.flatMap(({ path: name, additions, deletions }) => (additions + deletions > 0 ? name : [])))
  return files.map((file) => writeDiff(file, !file.diff && (changed.has(file.new_path) || changed.has(file.old_path)))).join('')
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
function writeDiff(
  { old_path, new_path, a_mode, b_mode, diff, new_file, renamed_file, deleted_file }: z.output<typeof diffFile>,
  isLeftOut: boolean,
): string {
  // `writePath` gets the prefix together with the path, so any quoting it does covers both.
  const [before, after] = [writePath(`a/${old_path}`), writePath(`b/${new_path}`)]
  // Parts that do not apply are false or empty and are filtered out before joining. A new file
  // "a.ts" with changes gets the "diff --git" line, its mode, then "--- /dev/null" and "+++
  // b/a.ts". The last two lines are omitted when there is no diff text to follow them.
  const head = [
    `diff --git ${before} ${after}`,
    new_file && `new file mode ${b_mode ?? '100644'}`,
    deleted_file && `deleted file mode ${a_mode ?? '100644'}`,
    isLeftOut && leftOutMark,
    renamed_file && `rename from ${writePath(old_path)}\nrename to ${writePath(new_path)}`,
    diff && `--- ${new_file ? '/dev/null' : before}\n+++ ${deleted_file ? '/dev/null' : after}`,
  ]
  // Files are joined without a separator, so a diff that lacks its final newline gets one here.
  // Otherwise the next "diff --git" would continue its last line.
  return `${head.filter(Boolean).join('\n')}\n${diff && !diff.endsWith('\n') ? `${diff}\n` : diff}`
}
