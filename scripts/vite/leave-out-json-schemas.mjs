// The library of the contract's schemas can also describe them to other programs. Only the server does that, but every schema holds
// on to the code for it, and the first screen would wait for it.

const described = /\/zod\/v4\/core\/(?:to-json-schema|json-schema-processors)\.js$/

export function leaveOutJsonSchemas() {
  return {
    name: 'leave-out-json-schemas',
    apply: 'build',
    applyToEnvironment: ({ name }) => name === 'client',
    transform(code, id) {
      if (!described.test(id)) return null
      const names = [...code.matchAll(/^export (?:const|function) (\w+)/gm)].map(([, name]) => name)
      const renamed = code.match(/^export \{.*\};?$/gm) ?? []
      return {
        code: ['const leftOut = () => undefined', ...names.map((name) => `export const ${name} = leftOut`), ...renamed].join('\n'),
        map: null,
      }
    },
  }
}
