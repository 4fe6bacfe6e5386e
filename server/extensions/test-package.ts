/*
 * Builds the files of a small extension for tests and packs such files into a zip in memory.
 */
import { strToU8, zipSync } from 'fflate'
import { extensionManifestName } from '../../src/contract/extensions'

type Parts = { version?: string; contributes?: object; files?: Record<string, string>; more?: object }

/** For tests: the files of a small extension with a panel. */
export function packageFiles(
  id: string,
  { version = '1.0.0', contributes = {}, files = {}, more = {} }: Parts = {},
): Record<string, string> {
  // `contributes` adds to the panel, whereas a `contributes` inside `more` would replace it.
  const manifest = { id, name: `Extension ${id}`, version, contributes: { panel: { entry: 'panel.html' }, ...contributes }, ...more }
  return { [extensionManifestName]: JSON.stringify(manifest), 'panel.html': `<!doctype html><p>${id} ${version}</p>`, ...files }
}

export function zipPackage(files: Record<string, string>, folder = ''): Uint8Array<ArrayBuffer> {
  // `folder` needs its own slash: "a/" gives "a/panel.html".
  return zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [folder + path, strToU8(text)])))
}
