import { pullDiffSchema, trackerDetailSchema } from '../../contract/trackers'
import type { LinkedItem } from '../../sync/comment-draft-storage'
import { readFromHost } from '../data/references'
import { writeItem } from './write-item'

const mostAtOnce = 4

/** What the agent gets of attached issues and pull requests, as they are now. Rejects when one can't be had. */
export async function readItemTexts(items: readonly LinkedItem[]): Promise<string[]> {
  const texts: string[] = []
  for (let start = 0; start < items.length; start += mostAtOnce) {
    texts.push(...(await Promise.all(items.slice(start, start + mostAtOnce).map(readItemText))))
  }
  return texts
}

async function readItemText({ kind, number, context, withDiff }: LinkedItem): Promise<string> {
  const query = { number: String(number) }
  const [detail, diff] = await Promise.all([
    readFromHost('reference', trackerDetailSchema, context, { kind, ...query }),
    kind === 'pull' && withDiff ? readFromHost('diff', pullDiffSchema, context, query) : null,
  ])
  return writeItem(detail, diff)
}
