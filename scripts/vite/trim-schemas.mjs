import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { root } from '../run.mjs'

// Every schema of the contract holds on to all that the library can do with one, and the first screen would wait for it. What no
// page does is left out: describing schemas to other programs, compiling them (src/entries/plain-schemas.ts), and checks that no
// source names.

const described = /\/zod\/v4\/core\/(?:to-json-schema|json-schema-processors)\.js$/
const schemas = /\/zod\/v4\/classic\/schemas\.js$/

export function trimSchemas() {
  let called
  return {
    name: 'trim-schemas',
    apply: 'build',
    applyToEnvironment: ({ name }) => name === 'client',
    buildStart() {
      called = findCalledNames(join(root, 'src'))
    },
    transform(code, id) {
      if (described.test(id)) return { code: withoutContent(code), map: null }
      if (!schemas.test(id)) return null
      // email(params) { return this.check(core._email(ZodEmail, params)); },
      const checks = /^ {4}(\w+)\([^)]*\) \{\n {8}return this\.check\(.*\);\n {4}\},\n/gm
      const used = code.replace(checks, (method, name) => (called.has(name) ? method : ''))
      return { code: used.replaceAll('$ZodObjectJIT', '$ZodObject'), map: null }
    },
  }
}

function withoutContent(code) {
  const names = [...code.matchAll(/^export (?:const|function) (\w+)/gm)].map(([, name]) => name)
  const renamed = code.match(/^export \{.*\};?$/gm) ?? []
  return ['const leftOut = () => undefined', ...names.map((name) => `export const ${name} = leftOut`), ...renamed].join('\n')
}

function findCalledNames(folder) {
  const sources = readdirSync(folder, { recursive: true }).filter((name) => /\.tsx?$/.test(name)).map((name) => readFileSync(join(folder, name), 'utf8'))
  return new Set(sources.flatMap((source) => [...source.matchAll(/\.(\w+)\(/g)].map(([, name]) => name)))
}
