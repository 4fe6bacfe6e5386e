/*
 * Takes theme files out of a zipped extension held in memory. The manifest is read first, its
 * entries are turned into places within the archive, and a further pass unpacks just those places.
 * A manifest that cannot be read makes the whole call fail, while a theme that cannot be had only
 * gets an error of its own.
 */
import { posix } from 'node:path'
import { z } from 'zod'
import { mostThemeFiles, type ThemeFile, themeSizeLimit } from '../../src/contract/themes'
import { readZipArchive } from '../storage/zip-archive'

const largestManifest = 2 * 1024 * 1024

const manifestShape = z.looseObject({
  contributes: z.looseObject({
    themes: z.array(z.looseObject({ path: z.string(), label: z.string().optional(), id: z.string().optional() })).default([]),
  }),
})

/** Takes the theme files out of an extension's archive: those that its manifest names, and no others. */
export async function readThemeFiles(archive: Uint8Array): Promise<ThemeFile[]> {
  const root = 'extension'
  const manifest = manifestShape.parse(await readJson(archive, `${root}/package.json`))
  const texts = await readTexts(archive, `${root}/package.nls.json`)
  // The path goes into the answer as the manifest wrote it, while the place is normalized to the
  // archive's way of naming: "./themes/dark.json" becomes "extension/themes/dark.json". A place is
  // only compared with names in the archive, never opened on the disk.
  const themes = manifest.contributes.themes.slice(0, mostThemeFiles).map(({ path, label, id }) => ({
    path,
    place: posix.join(root, path),
    name: translate(label ?? id, texts) || posix.basename(path),
  }))

  const places = new Set(themes.map(({ place }) => place))
  const files = await readZipArchive(archive, (name, size) => places.has(name) && size <= themeSizeLimit)
  return themes.map(({ path, place, name }) => {
    const file = files.get(place)
    return file ? { path, name, text: textOf(file) } : { path, name, text: '', error: 'This file is missing or too large.' }
  })
}

async function readJson(archive: Uint8Array, place: string): Promise<unknown> {
  const file = (await readZipArchive(archive, (name, size) => name === place && size <= largestManifest)).get(place)
  // Gives undefined when no entry fits, which the manifest's shape refuses and readTexts turns
  // into no texts at all.
  return file && JSON.parse(textOf(file))
}

function textOf(file: Uint8Array): string {
  return new TextDecoder().decode(file)
}

/** The texts that an extension keeps apart from its manifest, where they can be read. */
async function readTexts(archive: Uint8Array, place: string): Promise<Record<string, unknown>> {
  try {
    return z.record(z.string(), z.unknown()).parse(await readJson(archive, place))
  } catch {
    return {}
  }
}

/** A label such as "%theme.dark%" names one of those texts. */
function translate(label: string | undefined, texts: Record<string, unknown>): string | undefined {
  // "%dark%" gives the key "dark", and the key itself is the name when no text is found for it.
  const key = /^%(.+)%$/.exec(label ?? '')?.[1]
  const text = key === undefined ? label : texts[key]
  return typeof text === 'string' ? text : key
}
