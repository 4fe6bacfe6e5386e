import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from '../run.mjs'

// Pages and workers load the grammars of code from the same files, as their package brings them. Else each build would pack all of them for itself.

const grammar = /^@shikijs\/langs\/([\w-]+)$/
const source = join(root, 'node_modules', '@shikijs', 'langs')
const { version } = JSON.parse(readFileSync(join(source, 'package.json'), 'utf8'))
/** Browsers keep the file for good, so its name tells the version. */
const fileOf = (name) => `${name}.grammar-${version}.js`

/** For the builds of the page and of its workers. */
export function leaveGrammarsToFiles() {
  return {
    name: 'leave-grammars-to-files',
    enforce: 'pre',
    apply: 'build',
    applyToEnvironment: (environment) => environment.name !== 'ssr',
    resolveId: {
      filter: { id: grammar },
      handler: (id) => ({ id: `/assets/${fileOf(grammar.exec(id)[1])}`, external: 'absolute' }),
    },
  }
}

/** Lays the files beside the page. */
export function bringGrammars() {
  return {
    name: 'bring-grammars',
    apply: 'build',
    applyToEnvironment: (environment) => environment.name === 'client',
    generateBundle() {
      for (const name of readdirSync(join(source, 'dist'))) {
        if (!name.endsWith('.mjs')) continue
        const script = readFileSync(join(source, 'dist', name), 'utf8').replace(
          /^((?:import|export) .* from '\.\/)([\w-]+)\.mjs'/gm,
          (_, start, other) => `${start}${fileOf(other)}'`,
        )
        this.emitFile({ type: 'asset', fileName: `assets/${fileOf(name.replace(/\.mjs$/, ''))}`, source: script })
      }
    },
  }
}
