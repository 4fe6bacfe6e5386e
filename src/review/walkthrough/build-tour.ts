import type { WalkthroughChapter, WalkthroughHunk, WalkthroughResult, WalkthroughStop } from '../../contract/walkthroughs'
import type { RepositoryPlace } from '../../git/state/repository-place'
import { listComparedFiles, type ReviewFile } from '../files/review-files'

export type TourStop = {
  stop: WalkthroughStop
  /** Counted over all chapters, from 1. */
  position: number
  files: TourFile[]
  /** How many of its hunks are no longer there. */
  missing: number
}

/** Hunks of one file, put together to one patch. */
export type TourFile = { path: string; from?: string; patch: string; added: number; deleted: number; isCut: boolean }

export type Tour = {
  focus?: string
  chapters: { chapter: WalkthroughChapter; stops: TourStop[] }[]
  stops: TourStop[]
  /** What no stop is about. */
  rest: TourFile[]
}

/** Null: none was written yet. */
export function buildTour({ walkthrough, hunks }: Pick<WalkthroughResult, 'walkthrough' | 'hunks'>): Tour | null {
  if (!walkthrough) return null
  const byId = new Map(hunks.map((hunk) => [hunk.id, hunk]))
  const covered = new Set<string>()
  let position = 0
  const chapters = walkthrough.chapters.map((chapter) => ({
    chapter,
    stops: chapter.stops.map((stop): TourStop => {
      const found = stop.hunkIds.flatMap((id) => byId.get(id) ?? [])
      for (const { id } of found) covered.add(id)
      return { stop, position: (position += 1), files: joinHunks(found, hunks), missing: stop.hunkIds.length - found.length }
    }),
  }))
  return {
    focus: walkthrough.focus,
    chapters,
    stops: chapters.flatMap(({ stops }) => stops),
    rest: joinHunks(
      hunks.filter(({ id }) => !covered.has(id)),
      hunks,
    ),
  }
}

/** The files in the order of the stop, the hunks of each in the order of its lines: only so they make one patch. */
function joinHunks(chosen: readonly WalkthroughHunk[], all: readonly WalkthroughHunk[]): TourFile[] {
  const paths = [...new Set(chosen.map(({ path }) => path))]
  const ids = new Set(chosen.map(({ id }) => id))
  return paths.map((path) => {
    const own = all.filter((hunk) => hunk.path === path && ids.has(hunk.id))
    const patch = own.map((hunk, index) => (index === 0 ? hunk.patch : hunk.patch.slice(hunk.patch.search(/^@@ /m)))).join('')
    const sum = (count: 'added' | 'deleted') => own.reduce((total, hunk) => total + hunk[count], 0)
    const from = own[0]?.from
    return { path, ...(from && { from }), patch, added: sum('added'), deleted: sum('deleted'), isCut: own.some((hunk) => hunk.isCut) }
  })
}

/** As the other lists of changes have it: comments name it in the same way. */
export function toReviewFile({ path, from, patch, added, deleted }: TourFile, repository: RepositoryPlace): ReviewFile {
  const change = from ? 'R' : /^new file mode/m.test(patch) ? 'A' : /^deleted file mode/m.test(patch) ? 'D' : 'M'
  const [file] = listComparedFiles([{ path, from, change, insertions: added, deletions: deleted, isBinary: false }], repository)
  return { ...file!, patch }
}
