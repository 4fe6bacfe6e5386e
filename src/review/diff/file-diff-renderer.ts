import { type FileDiffOptions, VirtualizedFileDiff } from '@pierre/diffs'
import { listColumns } from './diff-columns'
import { findFirst } from '../../lib/find-first'
import { followLine } from './follow-line'
import { keepRows } from './kept-rows'
import type { ParsedFileDiff } from './patch-file-diff'
import { carryUnfolded } from './unfolded-lines'

type Side = 'deletions' | 'additions'
export type ReadLine = { diff: ParsedFileDiff; side: Side; number: number; row: Element }
/** Where a line is that has no element yet can only be guessed, for nobody knows how many rows those above it take. */
export type LinePlace = { top: number; element: Element | null }

/** Draws the lines of one file, and finds those that somebody reads again after the file has changed. */
export class FileDiffRenderer extends VirtualizedFileDiff<undefined> {
  #known: ParsedFileDiff | undefined

  /** They'd be inherited by all that a diff consists of. What needs them knows the size of its column by itself. */
  protected override shouldApplyColumnVariables(): boolean {
    return false
  }

  protected override createHunksRenderer(options: FileDiffOptions<undefined, undefined>) {
    const renderer = super.createHunksRenderer(options)
    const show = renderer.onHighlightSuccess.bind(renderer)
    renderer.onHighlightSuccess = (diff, result, ...others) => show(diff, keepRows(result), ...others)
    return renderer
  }

  /** New colours take a moment: until they are there, the former diff stays. */
  shows(diff: ParsedFileDiff): boolean {
    return this.getRenderedDiff() === diff
  }

  /** Since it was last asked. */
  showsOtherDiff(): boolean {
    const shown = this.getRenderedDiff()
    const isOther = shown !== this.#known
    this.#known = shown
    return isOther
  }

  /** Of two columns the component colours both, whichever of them a comment is about. */
  showSelectedSide(side: Side | undefined): void {
    if (side) this.fileContainer?.setAttribute('data-commented-side', side)
    else this.fileContainer?.removeAttribute('data-commented-side')
  }

  /** Before another version of the file is drawn: what somebody has unfolded stays so. */
  keepUnfolded(next: ParsedFileDiff): void {
    const { fileDiff: shown } = this
    if (!shown || shown === next || shown.isPartial || next.isPartial) return
    const expanded = this.hunksRenderer.getExpandedHunksMap()
    if (expanded.size > 0) this.hunksRenderer.setExpandedHunksMap(carryUnfolded(shown, next, expanded))
  }

  /** The last line of the diff that begins above the place. What stands below a line belongs to it. */
  findLine(top: number): ReadLine | null {
    const diff = this.getRenderedDiff()
    const rows = this.columns().at(-1)?.children
    // Far from the screen a diff has no rows.
    if (!diff || !rows?.length) return null
    const next = findFirst(rows, (row) => row.getBoundingClientRect().top > top)
    for (let place = Math.max(0, next - 1); place >= 0; place--) {
      const row = rows[place] as HTMLElement
      const { line, lineType } = row.dataset
      if (line) return { row, diff, side: lineType === 'change-deletion' ? 'deletions' : 'additions', number: Number(line) }
    }
    return null
  }

  placeOf({ diff, side, number, row: known }: ReadLine): LinePlace | null {
    const shown = this.getRenderedDiff()
    if (!shown || !this.fileContainer?.isConnected) return null
    if (diff === shown && known.isConnected) return { top: known.getBoundingClientRect().top, element: known }
    return this.findPlace(diff === shown ? number : followLine(diff, shown, side, number), side)
  }

  findPlace(number: number, side: Side): LinePlace | null {
    const isDeletion = '[data-line-type="change-deletion"]'
    const row =
      side === 'deletions'
        ? this.columns()[0]?.querySelector(`[data-line="${number}"]${isDeletion}`)
        : this.columns().at(-1)?.querySelector(`[data-line="${number}"]:not(${isDeletion})`)
    if (row) return { top: row.getBoundingClientRect().top, element: row }
    const place = this.getLinePosition(number, side)
    return place && this.fileContainer ? { top: this.fileContainer.getBoundingClientRect().top + place.top, element: null } : null
  }

  /** Old and new lines, or both in one. */
  private columns(): Element[] {
    return this.fileContainer ? listColumns(this.fileContainer).map(({ lines }) => lines) : []
  }
}
