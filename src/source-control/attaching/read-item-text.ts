import { pullChecksSchema, pullDiffSchema, trackerDetailSchema } from '../../contract/trackers'
import { findAccountInUse, hasLostAccount } from '../../accounts/accounts-store'
import { peekAccountOf } from '../../accounts/repository-bindings'
import type { HostedItem, LinkedItem } from '../../sync/comment-draft-storage'
import { readFromHost } from '../data/references'
import { readLinearIssue } from '../linear/linear-issues'
import { writeItem } from './write-item'
import { writeLinearIssue } from './write-linear-issue'

const mostAtOnce = 4

/** What the agent gets of attached issues and pull requests, as they are now. Rejects when one can't be had. */
export async function readItemTexts(items: readonly LinkedItem[]): Promise<string[]> {
  const texts: string[] = []
  for (let start = 0; start < items.length; start += mostAtOnce) {
    texts.push(...(await Promise.all(items.slice(start, start + mostAtOnce).map(readItemText))))
  }
  return texts
}

async function readItemText(item: LinkedItem): Promise<string> {
  if (item.kind === 'guest') return [item.title, item.url, item.text].filter(Boolean).join('\n\n')
  return item.kind === 'linear' ? writeLinearIssue(await readLinearIssue(item.workspaceId, item.identifier)) : readHostedItem(item)
}

/** The account that it was attached with may have been removed since: then whoever works with the repository now reads it. */
async function readHostedItem(item: HostedItem): Promise<string> {
  try {
    return await readAs(item)
  } catch (error) {
    if (!hasLostAccount(error)) throw error
    const { context } = item
    const accountId = peekAccountOf(context) ?? (await findAccountInUse(context))
    if (accountId === null || accountId === context.accountId) throw error
    return readAs({ ...item, context: { ...context, accountId } })
  }
}

async function readAs({ kind, number, context, withDiff }: HostedItem): Promise<string> {
  const query = { number: String(number) }
  const [detail, diff] = await Promise.all([
    readFromHost('reference', trackerDetailSchema, context, { kind, ...query }),
    kind === 'pull' && withDiff ? readFromHost('diff', pullDiffSchema, context, query) : null,
  ])
  // What they are called helps, but nobody waits in vain for it.
  const checks = detail.pull?.checks?.total ? await readFromHost('checks', pullChecksSchema, context, query).catch(() => null) : null
  return writeItem(detail, diff, checks?.runs)
}
