import { expect, test, vi } from 'vitest'
import { buildFontFamilyValue, monoFontStack, uiFontStack } from './font-options'
import { loadMonoFont, loadUiFont } from './fonts'

test('puts a typed name in front of the fallback, without what could end the value', () => {
  expect(buildFontFamilyValue(' Fira"; } ', 'monospace')).toBe('"Fira", monospace')
  expect(buildFontFamilyValue(`'"{}`, 'monospace')).toBe('monospace')
  // An unknown id falls back to the system stack, and the typed name counts only for the id
  // "custom".
  expect(monoFontStack('of-an-older-version', 'Ignored')).toBe(monoFontStack('system-mono', ''))
  expect(uiFontStack('custom', 'Mine')).toBe(`"Mine", ${uiFontStack('system', '')}`)
})

test('loads each weight once, and again only after a failure', async () => {
  const faces: { file: string; weight: string }[] = []
  const more: string[] = []
  const present = new Set<unknown>()
  let isReachable = true
  // A Set is enough here, as the loader only adds and deletes faces.
  vi.stubGlobal('document', { fonts: present })
  vi.stubGlobal(
    'FontFace',
    class {
      constructor(_family: string, file: string, { weight, unicodeRange }: { weight: string; unicodeRange?: string }) {
        // Only the files for further letters carry a unicodeRange, which keeps them apart from the
        // main faces.
        if (unicodeRange) more.push(file)
        else faces.push({ file, weight })
      }
      async load() {
        if (!isReachable) throw new Error('offline')
      }
    },
  )
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})

  // The second call joins the loads still running; the third finds them finished.
  await Promise.all([loadUiFont('inter'), loadUiFont('inter')])
  await loadUiFont('inter')
  expect(faces.map(({ weight }) => weight)).toEqual(['400', '500', '600'])
  expect(faces[0]?.file).toBe(`url("/npm/@fontsource/inter/files/inter-latin-400-normal.woff2") format('woff2')`)

  // Three weights times two further sets of letters.
  expect(more).toHaveLength(6)
  expect(more[0]).toContain('inter-latin-ext-400-normal')

  isReachable = false
  await loadMonoFont('fira-code')
  expect(warn).toHaveBeenCalledWith('Failed to load font: Fira Code 400', expect.any(Error))
  // Three more faces were made and taken out again, so the set still holds Inter's 3 + 6.
  expect([faces.length, present.size]).toEqual([6, 9])
  isReachable = true
  await loadMonoFont('fira-code')
  expect([faces.length, present.size]).toEqual([9, 18])
  vi.unstubAllGlobals()
})
