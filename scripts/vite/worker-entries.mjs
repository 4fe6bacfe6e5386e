/**
 * Safari runs the script that a worker begins with once more when a part of the worker imports it, and the worker then answers everything
 * twice. So no part may import it: what they share stands in a file beside it.
 */
export function keepWorkerEntriesAlone() {
  return {
    name: 'keep-worker-entries-alone',
    apply: 'build',
    options: (options) => ({ ...options, preserveEntrySignatures: 'strict' }),
    generateBundle(_, bundle) {
      const chunks = Object.values(bundle).filter(({ type }) => type === 'chunk')
      for (const { fileName, imports } of chunks) {
        const entry = imports.find((name) => bundle[name]?.isEntry)
        if (entry) this.error(`${fileName} imports ${entry}, which a worker begins with.`)
      }
    },
  }
}
