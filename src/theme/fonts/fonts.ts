import { getApiBaseUrl } from '../../runtime/endpoint'
import { isPhoneShell, isVSCodeWebView } from '../../runtime/platform'
import { runtimeFetch } from '../../runtime/request'
import { type FontSource, type MoreLetters, monoFontOptionsById, uiFontOptionsById } from './font-options'

// Loads the files of the chosen fonts, each once a window.

const loaded = new Set<string>()
const loading = new Map<string, Promise<void>>()

/** Every Morvalen server has the fonts. A page that a host carries with it asks the server it works with. */
export async function findFontFile(source: FontSource, weight: number, letters = 'latin'): Promise<string | ArrayBuffer> {
  if ('urls' in source) return toCssUrl(source.urls[weight] ?? '')
  const packageName = encodeURIComponent(source.packageName).replace('%40', '@').replace('%2F', '/')
  const path = `/npm/${packageName}/files/${source.filePrefix}-${letters}-${weight}-normal.woff2`
  if (!isPhoneShell()) return toCssUrl((isVSCodeWebView() ? getApiBaseUrl() : '') + path)
  // The way may be the relay, where a file has no address.
  const answer = await runtimeFetch(path)
  if (!answer.ok) throw new Error(`The server answered ${answer.status}`)
  return answer.arrayBuffer()
}

const toCssUrl = (address: string) => `url(${JSON.stringify(address)}) format('woff2')`

/** Polish, Czech or Turkish has letters of the first, Ukrainian all of the second. */
const letterRanges: Record<MoreLetters, string> = {
  'latin-ext': 'U+0100-0130,U+0132-0151,U+0154-02BA,U+1E00-1E9F,U+1EF2-1EFF,U+20A0-20AB,U+20AD-20C0',
  cyrillic: 'U+0400-045F,U+0490-0491,U+04B0-04B1,U+2116',
}

/** Settles when the weight is there or has failed; then the next fonts of the stack stay in use. */
function loadFontWeight(source: FontSource, weight: number): Promise<void> {
  const key = `${source.family}:${weight}`
  if (loaded.has(key) || typeof document === 'undefined' || !document.fonts || typeof FontFace === 'undefined') {
    return Promise.resolve()
  }
  const running = loading.get(key)
  if (running) return running
  const load = loadFace(source, weight)
    .then(() => void loaded.add(key))
    .catch((error: unknown) => console.warn(`Failed to load font: ${source.family} ${weight}`, error))
    .finally(() => loading.delete(key))
  loading.set(key, load)
  return load
}

async function loadFace(source: FontSource, weight: number): Promise<void> {
  const face = new FontFace(source.family, await findFontFile(source, weight), { style: 'normal', weight: String(weight), display: 'swap' })
  document.fonts.add(face)
  try {
    await face.load()
  } catch (error) {
    document.fonts.delete(face)
    throw error
  }
  // Browsers fetch these files only when there is such a letter to draw. Phones would fetch them at once.
  if (!('moreLetters' in source) || isPhoneShell()) return
  for (const letters of source.moreLetters) {
    const file = await findFontFile(source, weight, letters)
    document.fonts.add(
      new FontFace(source.family, file, { style: 'normal', weight: String(weight), display: 'swap', unicodeRange: letterRanges[letters] }),
    )
  }
}

async function loadFontSource(source: FontSource | undefined): Promise<void> {
  if (source) await Promise.all(source.weights.map((weight) => loadFontWeight(source, weight)))
}

export function loadUiFont(id: string): Promise<void> {
  return loadFontSource(uiFontOptionsById.get(id)?.source)
}

export function loadMonoFont(id: string): Promise<void> {
  return loadFontSource(monoFontOptionsById.get(id)?.source)
}
