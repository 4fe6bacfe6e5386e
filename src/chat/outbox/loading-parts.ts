import { whenConverted } from '../../sessions/attachments/add-attached-file'
import type { ComposerContent } from '../composer/content/composer-content'

/**
 * What may still be loading when the user sends. The message waits for it in the outbox, across a reload too, and comes back with it
 * when it can't be had.
 */
type LoadingPart = {
  /** The names that the user sees meanwhile. */
  listLoading(content: ComposerContent): string[]
  /** Rejects when it can't be had. */
  load(content: ComposerContent): Promise<Partial<ComposerContent>>
}

const files: LoadingPart = {
  listLoading: ({ attachments }) => attachments.filter(({ isConverting }) => isConverting).map(({ filename }) => filename),
  load: async ({ attachments }) => ({ attachments: await whenConverted(attachments) }),
}

const references: LoadingPart = {
  listLoading: ({ drafts }) => drafts.filter(isUnread).map(({ fileLabel }) => fileLabel),
  async load({ drafts }) {
    const { readItemTexts } = await import('../../source-control/attaching/read-item-text')
    const unread = drafts.filter(isUnread)
    const texts = await readItemTexts(unread.map(({ reference }) => reference!))
    return { drafts: drafts.map((draft) => ({ ...draft, code: texts[unread.indexOf(draft)] ?? draft.code })) }
  },
}

const isUnread = ({ source, code, reference }: ComposerContent['drafts'][number]) =>
  source === 'reference' && reference !== undefined && code === ''

const loadingParts = [files, references]

export function listLoading(content: ComposerContent): string[] {
  return loadingParts.flatMap((part) => part.listLoading(content))
}

/** All that was missing, once it is there. */
export async function loadMissing(content: ComposerContent): Promise<Partial<ComposerContent>> {
  const missing = loadingParts.filter((part) => part.listLoading(content).length > 0)
  return Object.assign({}, ...(await Promise.all(missing.map((part) => part.load(content)))))
}
