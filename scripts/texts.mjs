/*
 * Loads one language's dictionary and the English files through Vite, which runs their TypeScript
 * directly, and collects the keys that the dictionary lacks. It then searches the sources under
 * src for those keys. The printout at the end joins both results by key.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { runnerImport } from 'vite'
import { root } from './run.mjs'
import { namesIn } from './vite/start-data.mjs'

// Lists the texts that a language lacks, with the file that each belongs in and the lines that use it: `node scripts/texts.mjs de`.
// A text that is missing shows in English, so this may wait.

const texts = join(root, 'src/i18n')
const [locale = ''] = process.argv.slice(2)
/**
 * Takes `de.ts` or `pt-BR.ts`; other names and folders give an empty list, which flatMap drops.
 */
const languages = readdirSync(texts)
  .flatMap((name) => /^([a-z]{2}(?:-[A-Z]{2})?)\.ts$/.exec(name)?.[1] ?? [])
  .filter((name) => name !== 'en')
if (!languages.includes(locale)) {
  console.error(`Name one of ${languages.join(', ')}.`)
  process.exit(1)
}

const load = async (path) => (await runnerImport(path, { configFile: false })).module
const { dict } = await load(join(texts, `${locale}.ts`))
const missing = new Map()
// The files in folders come first: those beside them take over their texts.
const files = readdirSync(join(texts, 'en'), { recursive: true })
  .filter((name) => name.endsWith('.ts'))
  .map((name) => name.replaceAll('\\', '/'))
const seen = new Set()
// Deeper paths first, then by name: `chat/view.ts` comes before `chat.ts`, so a key found in both
// is listed under the former.
for (const file of files.toSorted((one, other) => other.split('/').length - one.split('/').length || one.localeCompare(other))) {
  const english = Object.assign({}, ...Object.values(await load(join(texts, 'en', file))))
  for (const [key, text] of Object.entries(english)) {
    if (!seen.has(key) && dict[key] === undefined) missing.set(key, { file: `src/i18n/${locale}/${file.replace(/ts$/, 'json')}`, text })
    seen.add(key)
  }
}

const uses = new Map([...missing.keys()].map((key) => [key, []]))
for (const path of missing.size > 0 ? readdirSync(join(root, 'src'), { recursive: true }) : []) {
  // Passes `a.tsx` but not `a.test.ts`, and leaves out the dictionaries themselves.
  if (!/(?<!\.test)\.tsx?$/.test(path) || path.startsWith('i18n')) continue
  const source = readFileSync(join(root, 'src', path), 'utf8')
  const isInFile = namesIn(source)
  const found = [...missing.keys()].filter(isInFile)
  const lines = found.length > 0 ? source.split('\n').map((line) => namesIn(line)) : []
  for (const key of found) {
    // Gives only the first line in each file. A key found in the whole source but in no single
    // line is listed without a number.
    const line = lines.findIndex((isInLine) => isInLine(key))
    uses.get(key).push(`${relative(root, join(root, 'src', path))}${line < 0 ? '' : `:${line + 1}`}`)
  }
}

let file = ''
for (const [key, entry] of missing) {
  // The map keeps the order of insertion, so a file's keys stand together under one heading.
  if (entry.file !== file) console.log(`\n${(file = entry.file)}`)
  console.log(
    `  ${key}: ${JSON.stringify(entry.text)}${uses
      .get(key)
      .map((place) => `\n      ${place}`)
      .join('')}`,
  )
}
console.log(`\n${missing.size === 0 ? `Nothing is missing in ${locale}.` : `${missing.size} texts are missing in ${locale}.`}`)
