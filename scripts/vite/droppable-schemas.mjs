import { fileURLToPath } from 'node:url'
import { normalizePath } from 'vite'

// The contract has many schemas that only the server reads. Making one does nothing else, so the pages can do without those
// that nothing uses. The bundler is told so by the name of what makes them, and takes that name for the same thing in every
// library: so here it gets one that no library has.

const sources = normalizePath(fileURLToPath(new URL('../../src/', import.meta.url)))
const importLine = "import { z } from 'zod'"
const ownName = 'schemaMaker_'

export const droppableFunctions = [ownName]

export function nameSchemaMaker() {
  return {
    name: 'name-schema-maker',
    enforce: 'pre',
    transform(code, id) {
      if (!id.startsWith(sources) || !code.includes(importLine)) return null
      return {
        code: code.replace(importLine, `import { z as ${ownName} } from 'zod'`).replaceAll(/(?<![\w$.'"`/-])z(?=\s*\.)/g, ownName),
        map: null,
      }
    },
  }
}
