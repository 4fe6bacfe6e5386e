// What a file is, by its name or its first characters.

const imageTypes = new Map(
  Object.entries({
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    svg: 'image/svg+xml',
    webp: 'image/webp',
    ico: 'image/x-icon',
    bmp: 'image/bmp',
    avif: 'image/avif',
  }),
)
const audio = ['mp3', 'm4a', 'aac', 'wav', 'flac', 'ogg', 'oga', 'opus', 'weba']
const video = ['mp4', 'm4v', 'webm', 'mov', 'ogv', 'mkv']
const fonts = ['ttf', 'otf', 'woff', 'woff2']
/**
 * The lists above are spread into this one, so an extension added there counts as binary too. The
 * image types bring "svg" with them, which isBinaryFileName has to take out again.
 */
const binary = new Set([
  ...imageTypes.keys(),
  ...audio,
  ...video,
  ...fonts,
  'pdf',
  'doc',
  'docx',
  'xls',
  'xlsx',
  'ppt',
  'pptx',
  'odt',
  'ods',
  'odp',
  'zip',
  'rar',
  '7z',
  'gz',
  'tgz',
  'tar',
  'bz2',
  'xz',
  'jar',
  'war',
  'apk',
  'dmg',
  'iso',
  'deb',
  'rpm',
  'msi',
  'wma',
  'avi',
  'wmv',
  'eot',
  'exe',
  'dll',
  'so',
  'dylib',
  'bin',
  'class',
  'o',
  'a',
  'lib',
  'wasm',
  'node',
  'sqlite',
  'sqlite3',
  'db',
  'dat',
  'parquet',
  'feather',
  'pickle',
  'pyc',
  'pyo',
  'lockb',
])

/** In lower case. A dot-file such as ".env" has none. */
export function fileExtension(path: string): string {
  // Whichever slash comes last ends the folders, so "C:\Photos\A.PNG" leaves "A.PNG". Without any,
  // -1 + 1 = 0 keeps the whole path.
  const name = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
  const dot = name.lastIndexOf('.')
  return dot > 0 ? name.slice(dot + 1).toLowerCase() : ''
}

/** Also takes a bare extension. */
function ending(path: string): string {
  // Without a dot, -1 + 1 = 0 keeps the whole text: "png" stays "png", where fileExtension would
  // give an empty string.
  return path.slice(path.lastIndexOf('.') + 1).toLowerCase()
}

export const isImageFile = (path: string) => imageTypes.has(ending(path))
export const isDrawioFile = (path: string) => ['drawio', 'dio'].includes(ending(path))
export const isSvgFile = (path: string) => /\.svg$/i.test(path)
/**
 * Also matches "plan.excalidraw.md", whose extension alone would be "md".
 */
export const isExcalidrawFile = (path: string) => /\.excalidraw(?:\.md)?$/i.test(path)
export const isAudioFile = (path: string) => audio.includes(fileExtension(path))
export const isVideoFile = (path: string) => video.includes(fileExtension(path))
export const isFontFile = (path: string) => fonts.includes(fileExtension(path))
export const isDelimitedTextFile = (path: string) => ['csv', 'tsv'].includes(fileExtension(path))
export const isMermaidFile = (path: string) => ['mmd', 'mermaid'].includes(fileExtension(path))
/**
 * An SVG is an image but also text that can be read and edited, so it is left out before the set
 * is asked.
 */
export const isBinaryFileName = (path: string) => !isSvgFile(path) && binary.has(fileExtension(path))

export function imageMimeTypeForPath(path: string): string {
  // An extension that isn't in the table gets the PNG type, so callers always have one.
  return imageTypes.get(ending(path)) ?? 'image/png'
}

const sampleLength = 8192
const binaryStarts = ['%PDF', 'PK\x03\x04', 'PK\x05\x06', 'PK\x07\x08']

/** Whether bytes that are no text were read as one. */
export function looksBinaryText(text: string | null | undefined): boolean {
  if (!text) return false
  const sample = text.slice(0, sampleLength)
  // A single NUL is enough, wherever it is in the sample. The other marks count only at the very
  // start.
  if (sample.includes('\0') || binaryStarts.some((start) => sample.startsWith(start))) return true
  let suspicious = 0
  for (let index = 0; index < sample.length; index++) {
    const code = sample.charCodeAt(index)
    // Codes 9 to 13, among them tab and line ends, are normal in text. 0xfffd is what a decoder
    // writes in place of bytes it can't read.
    if (code < 9 || (code >= 14 && code <= 31) || code === 127 || code === 0xfffd) suspicious += 1
  }
  // The share is taken of the sample, not of the whole text. It can't divide by zero, as an empty
  // text has returned above.
  return suspicious / sample.length > 0.1
}
