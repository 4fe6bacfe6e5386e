/*
 * Shows the text of an open file through the view that fits `form`. The text comes from the file's
 * store, so an edit reaches the preview before it is saved, while `version` speaks of the file on
 * disk and only gives sizes and a revision. Charts are wrapped as Markdown and pictures become a
 * data URL; the other forms hand the text on as it is.
 */
import { useMemo } from 'react'
import { useStore } from 'zustand'
import type { FileVersion } from '../../contract/files'
import { isEndlessDrawing } from '../../lib/endless-drawing'
import { pathBaseName } from '../../lib/paths'
import { ErrorBoundary } from '../../ui/error-boundary'
import { JsonTreeView } from '../../ui/json-tree/json-tree-view'
import type { PreviewForm } from '../../kit/files/file-forms'
import type { OpenFile } from '../../kit/files/open-file'
import { DiagramPreview } from './diagram-preview'
import { HtmlFilePreview } from './html-file-preview'
import { MarkdownPreview } from './markdown/markdown-preview'
import { ImageFileViewer } from './pictures/image-file-viewer'
import { TableFilePreview } from './tables/table-file-preview'

type TextPreviewProps = {
  form: PreviewForm
  path: string
  directory: string
  file: OpenFile
  version: FileVersion | undefined
  readOnly: boolean
  /** Of the text: where it was read before. */
  line?: number
}

/** A text as what it stands for. */
export function TextPreview({ form, path, directory, file, version, readOnly, line }: TextPreviewProps) {
  // Also what is not saved yet.
  const text = useStore(file.store, (state) => state.text)
  // There is no default: a form without a case here gives undefined.
  switch (form) {
    case 'markdown':
      return <MarkdownPreview {...{ path, directory, text, line }} />
    case 'chart':
      return <MarkdownPreview {...{ path, directory }} text={chartAsMarkdown(text)} />
    case 'page':
      // Changes with the size or the time of the file on disk, not with typing: size 120 at 5000
      // gives "120-5000".
      return <HtmlFilePreview {...{ path, directory, text }} revision={`${version?.size}-${version?.mtimeMs}`} />
    case 'picture':
      return <DrawnPicture {...{ path, text }} />
    case 'table':
      return <TableFilePreview path={path} content={text} sizeBytes={version?.size} line={line} />
    case 'json':
      return (
        // The text itself stays within reach.
        <ErrorBoundary>
          <JsonTreeView
            jsonString={text}
            format={path.toLowerCase().endsWith('.json') ? 'json' : 'jsonc'}
            maxHeight="100%"
            initiallyExpandedDepth={2}
            className="min-h-0 grow"
          />
        </ErrorBoundary>
      )
    case 'diagram':
      // Of the previews here, this one alone gets the means to write the text back.
      return <DiagramPreview onChange={file.type} {...{ path, text, readOnly }} />
  }
}

/**
 * A Markdown fence ends at a run of backticks at least as long as its own, so it must be longer
 * than any run in the text: a run of three gives a fence of four, and a text without backticks
 * gets the usual three.
 */
function chartAsMarkdown(text: string): string {
  const longest = Math.max(2, ...(text.match(/`+/g) ?? []).map(({ length }) => length))
  const fence = '`'.repeat(longest + 1)
  return `${fence}mermaid\n${text}\n${fence}`
}

/** As an image it can neither run scripts nor load anything. */
function DrawnPicture({ path, text }: { path: string; text: string }) {
  const source = useMemo(() => {
    // An empty picture fails, and that is told.
    const drawn = isEndlessDrawing(text) ? '' : text.replace(/\p{Surrogate}/gu, '\uFFFD')
    // `encodeURIComponent` throws on half a surrogate pair, so such halves have become U+FFFD by
    // now. A whole pair counts as one character under the `u` flag and stays.
    return `data:image/svg+xml;charset=utf-8,${encodeURIComponent(drawn)}`
  }, [text])
  // Counts UTF-8 bytes of the text as typed: "é" is 2, though its length is 1.
  return <ImageFileViewer src={source} name={pathBaseName(path)} sizeBytes={new Blob([text]).size} />
}
