import { revealInName } from '../../lib/hidden-characters'
import type { ConfirmDialogOptions } from './confirm-dialog'

/** Lists in a question. Names come from strangers, too: each has a mark, so a long one can't pass for several lines. */
export function ConfirmLists({ lists }: { lists: NonNullable<ConfirmDialogOptions['lists']> }) {
  return (
    <div className="flex flex-col gap-2">
      {lists.map(({ label, entries }) => (
        <div key={label} className="flex flex-col gap-1">
          <div className="text-meta font-medium">{label}</div>
          <ul dir="ltr" className="list-disc rounded-lg bg-muted py-2 ps-7 pe-3 font-mono text-code text-muted-foreground">
            {entries.map((entry, index) => (
              <li key={index} className="wrap-anywhere whitespace-pre-wrap">
                {revealInName(entry)}
              </li>
            ))}
          </ul>
        </div>
      ))}
    </div>
  )
}
