import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from '../run.mjs'

// Answers the module `virtual:file-icon-symbols`: the drawings that src/ui/icons/file-icon-tables.ts names, and no others of the set.

const moduleId = 'virtual:file-icon-symbols'
const tables = join(root, 'src', 'ui', 'icons', 'file-icon-tables.ts')
const set = join(root, 'node_modules', 'material-icon-theme', 'icons')

export function fileIconSymbols() {
  return {
    name: 'file-icon-symbols',
    resolveId: (id) => (id === moduleId ? `\0${moduleId}` : undefined),
    load(id) {
      if (id !== `\0${moduleId}`) return undefined
      this.addWatchFile(tables)
      const names = new Set([...readFileSync(tables, 'utf8').matchAll(/([\w-]+)'?: '/g)].map(([, name]) => name))
      return `export const fileIconSymbols = ${JSON.stringify([...names].map(symbolsOf).join(''))}`
    },
  }
}

function symbolsOf(name) {
  const twin = `${name}_light`
  return (
    readSymbol(name) + (existsSync(join(set, `${twin}.svg`)) ? readSymbol(twin) : `<symbol id="${twin}"><use href="#${name}"/></symbol>`)
  )
}

function readSymbol(name) {
  const [, attributes, drawing] = /<svg([^>]*)>(.*)<\/svg>/s.exec(readFileSync(join(set, `${name}.svg`), 'utf8'))
  const kept = attributes.replace(/ (?:xmlns[:\w]*|xml:space|id|width|height)="[^"]*"/g, '')
  // In one document the gradients and masks of the drawings need names of their own.
  return `<symbol id="${name}"${kept}>${drawing.replace(/( id="|url\(#|href="#)/g, `$1file-icon-${name}-`)}</symbol>`
}
