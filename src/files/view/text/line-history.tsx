import type { EditorView } from '@codemirror/view'
import { useEffect, useState } from 'react'
import { parentDirectory } from '../../../lib/paths'
import type { LinePlace } from '../../../git/history/history-dialog'
import { focusForKeys } from '../../../ui/finger-at-work'
import { LateDialog } from '../../../ui/late-view'
import type { OpenFile } from '../../content/open-file'

const loadHistory = () => import('../../../git/history/history-dialog').then((module) => module.HistoryDialog)

type LineHistoryProps = { path: string; file: OpenFile; view: EditorView; onClose: () => void }

/** The commits that have changed the line with the cursor. */
export function LineHistory({ path, file, view, onClose }: LineHistoryProps) {
  const [place, setPlace] = useState<LinePlace | null>(null)
  useEffect(() => {
    // Git looks at the file on the disk.
    void file.saveUnasked().then(async () => {
      // Saving may have brought lines that others have written.
      const { doc, selection } = view.state
      const line = doc.lineAt(selection.main.head).number
      setPlace({ path, line, lineOnDisk: await file.findOnDisk(line) })
    })
  }, [path, view, file])
  const close = () => {
    onClose()
    focusForKeys(view)
  }
  if (!place) return null
  const props = { directory: parentDirectory(path) ?? path, mode: 'history', place, open: true, onOpenChange: close } as const
  return <LateDialog load={loadHistory} props={props} onFailure={onClose} />
}
