import {
  fileExtension,
  isAudioFile,
  isBinaryFileName,
  isDelimitedTextFile,
  isDrawioFile,
  isExcalidrawFile,
  isFontFile,
  isImageFile,
  isMermaidFile,
  isSvgFile,
  isVideoFile,
} from '../../lib/file-kinds'

// In which forms a file can be shown, by its name.

/** What stands in for the text of a file that has none. */
type BytesForm = 'image' | 'audio' | 'video' | 'font' | 'binary'

export function bytesFormOf(path: string): BytesForm | null {
  if (isSvgFile(path)) return null
  if (isImageFile(path)) return 'image'
  if (isAudioFile(path)) return 'audio'
  if (isVideoFile(path)) return 'video'
  if (isFontFile(path)) return 'font'
  return isBinaryFileName(path) ? 'binary' : null
}

/** What a text can be shown as besides text. */
export type PreviewForm = 'markdown' | 'page' | 'picture' | 'table' | 'json' | 'chart' | 'diagram'

export function previewFormOf(path: string): PreviewForm | null {
  const extension = fileExtension(path)
  if (['md', 'markdown'].includes(extension) && !isExcalidrawFile(path)) return 'markdown'
  if (['html', 'htm'].includes(extension)) return 'page'
  if (['json', 'jsonc', 'json5', 'geojson'].includes(extension)) return 'json'
  if (isSvgFile(path)) return 'picture'
  if (isDelimitedTextFile(path)) return 'table'
  if (isMermaidFile(path)) return 'chart'
  return isDrawioFile(path) ? 'diagram' : null
}

/** A tree hides how a document is written. */
export function beginsAsPreview(form: PreviewForm | null): boolean {
  return form !== null && form !== 'json'
}
