import { useMemo } from 'react'
import { PlainDiffBlock } from '../../markdown/code/plain-diff-block'
import { hasReadableHunks, isPlainTextDiff } from './patch-text'
import { type DiffProps, ToolPartDiffPreview } from './tool-part-diff-preview'

/** The patch of one file: with line numbers and colours where it can be read, else as it stands. */
export function ToolDiffBlock(props: DiffProps) {
  const { diff } = props
  const isReadable = useMemo(() => !isPlainTextDiff(diff) && hasReadableHunks(diff), [diff])
  return isReadable ? <ToolPartDiffPreview {...props} /> : <PlainDiffBlock diff={diff} />
}
