import { posix } from 'node:path'
import { strFromU8, unzipSync } from 'fflate'
import { z } from 'zod'
import { mostThemeFiles, type ThemeFile, themeSizeLimit } from '../../src/contract/themes'

const largestManifest = 2 * 1024 * 1024

const manifestShape = z.looseObject({
  contributes: z.looseObject({
    themes: z.array(z.looseObject({ path: z.string(), label: z.string().optional(), id: z.string().optional() })).default([]),
  }),
})

/** Takes the theme files out of an extension's archive: those that its manifest names, and no others. */
export function readThemeFiles(archive: Uint8Array): ThemeFile[] {
  const root = 'extension'
  const manifest = manifestShape.parse(readJson(archive, `${root}/package.json`))
  const texts = readTexts(archive, `${root}/package.nls.json`)
  const themes = manifest.contributes.themes.slice(0, mostThemeFiles).map(({ path, label, id }) => ({
    path,
    place: posix.join(root, path),
    name: translate(label ?? id, texts) || posix.basename(path),
  }))

  const places = new Set(themes.map(({ place }) => place))
  const files = unzipSync(archive, { filter: ({ name, originalSize }) => places.has(name) && originalSize <= themeSizeLimit })
  return themes.map(({ path, place, name }) => {
    const file = files[place]
    return file ? { path, name, text: strFromU8(file) } : { path, name, text: '', error: 'This file is missing or too large.' }
  })
}

function readJson(archive: Uint8Array, place: string): unknown {
  const file = unzipSync(archive, { filter: ({ name, originalSize }) => name === place && originalSize <= largestManifest })[place]
  return file && JSON.parse(strFromU8(file).replace(/^\uFEFF/, ''))
}

/** The texts that an extension keeps apart from its manifest, where they can be read. */
function readTexts(archive: Uint8Array, place: string): Record<string, unknown> {
  try {
    return z.record(z.string(), z.unknown()).parse(readJson(archive, place))
  } catch {
    return {}
  }
}

/** A label such as "%theme.dark%" names one of those texts. */
function translate(label: string | undefined, texts: Record<string, unknown>): string | undefined {
  const key = /^%(.+)%$/.exec(label ?? '')?.[1]
  const text = key === undefined ? label : texts[key]
  return typeof text === 'string' ? text : key
}
