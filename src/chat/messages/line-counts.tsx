/** Lines added and removed. */
export function LineCountsLabel({ additions, deletions }: { additions: number; deletions: number }) {
  // Left to right in any language, so that additions stay in front. Screen readers are not given
  // the slash.
  return (
    <span dir="ltr" className="shrink-0 font-normal tabular-nums">
      <span className="text-success">+{additions}</span>
      <span aria-hidden="true" className="px-0.5 text-faint-foreground">/</span>
      <span className="text-error">-{deletions}</span>
    </span>
  )
}
