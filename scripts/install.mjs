import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fail, root, runNpm } from './run.mjs'

/** Installs the packages when some are missing or are not of the version that package-lock.json names. */
export async function installMissing() {
  if (isInstalled()) return
  console.log('Installing packages ...')
  const code = await runNpm(['ci', '--include=dev', '--no-audit', '--no-fund'])
  if (code !== 0) fail('The packages could not be installed; npm says why above.')
}

/** npm notes in node_modules what it installed, in the form of package-lock.json. */
function isInstalled() {
  const wanted = readPackages(join(root, 'package-lock.json'))
  const present = readPackages(join(root, 'node_modules', '.package-lock.json'))
  return Object.entries(wanted).every(([path, { version, optional }]) => {
    if (path === '') return true
    // Optional packages are made for one kind of machine each, and missing on the others.
    return present[path] === undefined ? optional === true : present[path].version === version
  })
}

function readPackages(path) {
  try {
    return JSON.parse(readFileSync(path, 'utf8')).packages
  } catch {
    return {}
  }
}
