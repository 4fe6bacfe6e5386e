import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { normalizePath, runnerImport } from 'vite'
import { readIconMarkup } from './icon-markup.mjs'
import { firstScreenRoots, idOf } from './start-chunks.mjs'

// The English texts and the icons are one table each, of which the first screen needs less than half. In the built program the
// tables begin with the entries that the first screen's files name. The others come in a file of their own, which every other
// file that names one of them is made to import: so no view is ever drawn without its texts.
// The other languages are split alike, but as plain lists in the order of the English keys, which are as long as the texts. Their
// second parts are fetched with whatever comes after the first screen (src/ui/late-module.ts).

const textsId = idOf('i18n/en.ts')
const iconsId = 'virtual:icon-markup'
const restId = idOf('ui/other-texts-and-icons.ts')
/** `de.ts`, `pt-BR.ts` */
const languageFiles = readdirSync(idOf('i18n')).filter((name) => /^[a-z]{2}(-[A-Z]{2})?\.ts$/.test(name) && name !== 'en.ts')
const languageIds = languageFiles.map((name) => idOf(`i18n/${name}`))
/** They name everything without using it. */
const lists = [textsId, idOf('ui/icons/icon-names.ts')]
/**
 * Their icons show later: in a late view or a menu, under the pointer, or when a host has answered. What the contract names is no icon,
 * and `icon.tsx` only says which ones are mirrored.
 */
const withoutFirstIcons = [
  'contract/',
  'chat/start/starter-chip.tsx',
  'sidebar/rows/menus/row-actions.tsx',
  'sidebar/list/headers/project-actions.tsx',
  'app/notifications/register.ts',
  'shell/context-panel/context-rail.ts',
  'shell/branch-pulls.ts',
  'ui/icons/icon.tsx',
].map(idOf)
const isWithoutFirstIcons = (path) => withoutFirstIcons.some((one) => path.startsWith(one))
/** The stand-ins for other programs draw nothing. They run before the page knows its server, and must bring no store along. */
const isStandIn = (path) => path.startsWith(idOf('entries/hosts/')) && !path.endsWith('/plain-views.tsx')

export function splitStartData() {
  let startFiles, texts, icons
  const languages = new Map()

  function writeFirstTexts(id) {
    return `export const loadRest = () => import(${JSON.stringify(`${id}?rest`)})\n${writeTexts(id, texts.first, 0)}`
  }

  function writeSecondTexts(id) {
    return `import ${JSON.stringify(restId)}\n${writeTexts(id, texts.rest, Object.keys(texts.first).length)}`
  }

  /** The language's texts for these English ones, the first of which has this place in the table. */
  function writeTexts(id, english, place) {
    const translations = Object.keys(english).map((key) => languages.get(id)[key] ?? 0)
    return `import { english } from ${JSON.stringify(textsId)}
      const keys = Object.keys(english)
      export const dict = Object.fromEntries(${JSON.stringify(translations)}.flatMap((text, index) => text ? [[keys[index + ${place}], text]] : []))`
  }

  return {
    name: 'split-start-data',
    apply: 'build',
    enforce: 'pre',
    applyToEnvironment: (environment) => environment.name === 'client',
    async buildStart() {
      startFiles = readWithImports(firstScreenRoots)
      const sources = [...startFiles.values()]
      const names = namesIn(sources.join('\n'))
      // Many icons are called like other things: "command", "target".
      const iconSources = [...startFiles].filter(([path, source]) => /icon/i.test(source) && !isWithoutFirstIcons(path))
      const iconNames = namesIn(iconSources.map(([, source]) => source).join('\n'))
      texts = split((await runnerImport(textsId, { configFile: false })).module.english, names)
      icons = split(readIconMarkup(), iconNames)
      for (const id of languageIds) languages.set(id, (await runnerImport(id, { configFile: false })).module.dict)
    },
    load(id) {
      const [languageId, part] = id.split('?')
      if (languages.has(languageId)) return (part ? writeSecondTexts : writeFirstTexts)(languageId)
      if (id === textsId) return `export const english = ${JSON.stringify(texts.first)}`
      if (id === `\0${iconsId}`) return `export const iconMarkup = ${JSON.stringify(icons.first)}`
      if (id !== restId) return undefined
      return `import { english } from ${JSON.stringify(textsId)}
        import { iconMarkup } from '${iconsId}'
        Object.assign(english, ${JSON.stringify(texts.rest)})
        Object.assign(iconMarkup, ${JSON.stringify(icons.rest)})`
    },
    transform(code, id) {
      const isOwnView = id.startsWith(idOf('')) && /\.tsx?$/.test(id) && !id.startsWith(idOf('i18n/'))
      if (!isOwnView || isStandIn(id) || startFiles.has(id) || lists.includes(id) || id === restId) return undefined
      const needsRest = [...Object.keys(texts.rest), ...Object.keys(icons.rest)].some(namesIn(code))
      // At the end, so that the lines keep their numbers.
      return needsRest ? { code: `${code}\nimport ${JSON.stringify(restId)}`, map: null } : undefined
    },
  }
}

/** The source of these files and of all that they import at once, by path. */
function readWithImports(roots) {
  const sources = new Map()
  const paths = new Set(roots)
  // Grows while it is walked.
  for (const path of paths) {
    if (lists.includes(path)) continue
    const source = readFileSync(path, 'utf8')
    sources.set(path, source)
    for (const [, name] of source.matchAll(/^import (?!type )(?:[^']*? from )?'(\.[^']+)'/gm)) {
      const imported = ['.ts', '.tsx'].map((ending) => normalizePath(join(dirname(path), name + ending))).find(existsSync)
      if (imported) paths.add(imported)
    }
  }
  return sources
}

/** Answers whether the source has a name between quotes, or puts it together from parts. */
export function namesIn(source) {
  const whole = new Set(source.match(/(?<=['"`])[\w.-]+(?=['"`])/g))
  // `chat.mode.${isOn ? 'on' : 'off'}` are two names and no more.
  const others = source.replace(/`(\w+\.[\w.-]*)\$\{[^`{}?:]*\? '([\w.-]+)' : '([\w.-]+)'\}([\w.-]*)`/g, (_, start, one, other, end) => {
    whole.add(start + one + end).add(start + other + end)
    return ''
  })
  const patterns = [
    // `chat.mode.${mode}`, `chat.mode.${mode}.hint`
    ...[...others.matchAll(/`(\w+\.[\w.-]*)\$\{(?:\w+\}([\w.-]*)`)?/g)].map(([, start, end = '']) => ({ start, end })),
    // 'chat.mode' or const texts = 'chat', and then `${texts}.title`
    ...[...whole]
      .filter((name) => name.includes('.') || source.includes(`texts = '${name}'`))
      .map((name) => ({ start: `${name}.`, end: '' })),
  ]
  return (name) => whole.has(name) || patterns.some(({ start, end }) => name.startsWith(start) && name.endsWith(end))
}

function split(table, isNamed) {
  const part = (isFirst) => Object.fromEntries(Object.entries(table).filter(([name]) => isNamed(name) === isFirst))
  return { first: part(true), rest: part(false) }
}
