import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { root } from '../run.mjs'

// Answers the module `virtual:icon-markup`: the drawings of the icons that src/ui/icons/icon-names.ts lists, and no others of the set.

const moduleId = 'virtual:icon-markup'
const names = join(root, 'src', 'ui', 'icons', 'icon-names.ts')
const set = join(root, 'node_modules', 'remixicon', 'icons')

export function iconMarkup() {
  return {
    name: 'icon-markup',
    resolveId: (id) => (id === moduleId ? `\0${moduleId}` : undefined),
    load(id) {
      if (id !== `\0${moduleId}`) return undefined
      this.addWatchFile(names)
      return `export const iconMarkup = ${JSON.stringify(readIconMarkup())}`
    },
  }
}

export function readIconMarkup() {
  const drawings = readdirSync(set, { recursive: true }).filter((path) => path.endsWith('.svg'))
  const pathOf = new Map(drawings.map((path) => [basename(path, '.svg'), path]))
  const listed = readFileSync(names, 'utf8').matchAll(/'([a-z0-9-]+)'/g)
  return Object.fromEntries(
    [...listed].map(([, name]) => {
      const path = pathOf.get(`${name}-line`) ?? pathOf.get(name)
      if (!path) throw new Error(`The icon set has no "${name}".`)
      return [name, shorten(readFileSync(join(set, path), 'utf8').replace(/^<svg[^>]*>|<\/svg>\s*$/g, ''))]
    }),
  )
}

/** A hundredth of a unit is finer than any screen. Paths with relative steps stay as they are: there the errors would add up. */
function shorten(markup) {
  return markup.replace(/ d="[^"a-z]*"/g, (path) => path.replace(/\d*\.\d+/g, (number) => String(Math.round(Number(number) * 100) / 100)))
}
