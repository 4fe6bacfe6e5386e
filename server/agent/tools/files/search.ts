/*
 * Searches file contents with git and file names with a glob pattern. Both tools start in
 * `searchPlace`, which asks for permission and makes sure that the place exists, and both end in
 * `firstMatches`, which caps the list. Paths are found relative to the searched folder and get a
 * prefix afterwards, so that the answer names them from the project folder, or absolutely when
 * they lie outside.
 */
import { stat } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { ToolFailure, type Tool, type ToolCall } from '../tool'
import { expandBraces, globMatcher, listFiles } from './file-list'
import { gitWithPatterns } from './git'
import { locateInProject, type ProjectPath } from './project-path'
import { allowReading } from './read'

const mostMatches = 200
const longestMatch = 500

type GrepInput = { pattern: string; path?: string; include?: string; literal?: boolean; caseSensitive?: boolean }

export const grep: Tool<GrepInput> = async (input, call) => {
  const place = await searchPlace('grep', input.pattern, input.path, call)
  const isFile = (await stat(place.absolute)).isFile()
  const folder = isFile ? dirname(place.absolute) : place.absolute
  const include = isFile
    ? [`:(literal)${basename(place.absolute)}`]
    : expandBraces(input.include ?? '*').map((names) => `:(glob)**/${names}`)
  // `--no-index` also finds files that git does not track, `--exclude-standard` leaves out ignored
  // ones, and `-e` allows a pattern that begins with a dash.
  const found = await gitWithPatterns(
    folder,
    [
      'grep',
      '--no-index',
      '--exclude-standard',
      '--no-color',
      '--line-number',
      '-I',
      input.literal ? '--fixed-strings' : '--extended-regexp',
      ...(input.caseSensitive === false ? ['--ignore-case'] : []),
      '-e',
      input.pattern,
      '--',
      ...include,
      ':(exclude,glob)**/node_modules/**',
    ],
    call.signal,
  )
  // 1 means that nothing matched.
  if (found.code > 1) throw new ToolFailure(`The search failed: ${found.stderr.trim().replace(/^fatal: /, '')}`, 'search.failed')

  // For the file src/a.ts the last 4 characters are cut off, which leaves "src/"; git's
  // "a.ts:3:text" then becomes "src/a.ts:3:text".
  const prefix = isFile ? place.shown.slice(0, -basename(place.shown).length) : place.shown === '.' ? '' : `${place.shown}/`
  const matches = found.stdout
    .split('\n')
    .filter(Boolean)
    .map((line) => prefix + shorten(line))
  if (matches.length === 0) return { text: 'No matches found.' }
  return { text: firstMatches(matches, 'matches') }
}

export const glob: Tool<{ pattern: string; path?: string }> = async (input, call) => {
  const place = await searchPlace('glob', input.pattern, input.path, call)
  const matches = globMatcher(input.pattern)
  const prefix = place.shown === '.' ? '' : `${place.shown}/`
  // The pattern is matched before the prefix is added, so it is relative to `path`.
  const files = (await listFiles(place.absolute, call.signal)).filter(matches).map((file) => prefix + file)
  if (files.length === 0) return { text: 'No files found.' }
  return { text: firstMatches(files, 'files') }
}

function firstMatches(matches: string[], noun: string): string {
  // Of 250 matches, 200 are shown and the note counts 50 more.
  const rest = matches.length - mostMatches
  const note = rest > 0 ? `\n\n(${rest} more ${noun}. Use a more specific pattern or path.)` : ''
  return matches.slice(0, mostMatches).join('\n') + note
}

async function searchPlace(action: string, pattern: string, path: string | undefined, call: ToolCall): Promise<ProjectPath> {
  const place = await locateInProject(call.directory, path ?? '.')
  // Inside the project only the search itself is asked for, by its pattern; outside, the question
  // about reading comes first.
  if (!place.inside) await allowReading(place, call)
  await call.allow({ action, resources: [pattern], save: [pattern], metadata: { path: path ?? '.' } })
  if (!(await stat(place.absolute).catch(() => null)))
    throw new ToolFailure(`There is no folder named ${path ?? place.absolute}.`, 'file.missing')
  return place
}

function shorten(line: string): string {
  return line.length > longestMatch ? `${line.slice(0, longestMatch)}...` : line
}
