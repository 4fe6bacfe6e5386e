import { createHash } from 'node:crypto'
import { isAbsolute, join, resolve } from 'node:path'
import { sharedConfigSchema, type ProjectSetup, type SharedConfig, type SharedConfigChange } from '../../src/contract/project-setup'
import { withPlainLineEnds } from '../../src/lib/line-ends'
import { editText, readText } from '../config/editing/text-file'
import { isSameOrBelow, resolveLinks, writePath } from '../files/paths'
import { HttpFailure } from '../http/failure'

// The part of a project's setup that lies in its repository. Anybody who can push may have written it.

const nothing: SharedConfig = { projectActions: [], setupWorktree: [], draftStarters: [] }

const fileOf = (project: string) => join(project, '.morvalen', 'project.json')

export async function readSharedConfig(project: string): Promise<ProjectSetup['shared']> {
  const path = writePath(fileOf(project))
  try {
    const text = await readText(await placeOf(project))
    return { ...parse(text).config, status: text === null ? 'missing' : 'ok', path }
  } catch (error) {
    return { ...nothing, status: 'invalid', path, reason: (error as Error).message }
  }
}

/** Keys that this version doesn't know stay. A file that can't be read is left as it is. */
export async function changeSharedConfig(
  project: string,
  change: SharedConfigChange,
): Promise<{ before: SharedConfig; after: SharedConfig }> {
  const { plansDir } = change
  if (plansDir && (isAbsolute(plansDir) || !isSameOrBelow(resolve(project, plansDir), resolve(project)))) {
    throw new HttpFailure(400, 'The folder of plans has to lie inside the project.', { code: 'plans-outside' })
  }
  let [before, after] = [nothing, nothing]
  await editText(await placeOf(project), (text) => {
    const { written, config } = parse(text)
    const changed = `${JSON.stringify({ ...written, ...change, ...(plansDir === null && { plansDir: undefined }) }, null, 2)}\n`
    before = config
    after = parse(changed).config
    return changed
  })
  return { before, after }
}

/** A link in the repository must not make the server read or write elsewhere. */
async function placeOf(project: string): Promise<string> {
  const place = await resolveLinks(fileOf(project))
  if (!isSameOrBelow(place, await resolveLinks(project))) throw new HttpFailure(409, 'The shared configuration leads out of the project.')
  return place
}

function parse(text: string | null): { written: object; config: SharedConfig } {
  let written: unknown
  try {
    written = JSON.parse(text?.replace(/^\uFEFF/, '') ?? '{}')
  } catch {
    throw new HttpFailure(409, 'The shared configuration is not valid JSON.')
  }
  const result = sharedConfigSchema.partial().safeParse(written)
  if (result.success) return { written: written as object, config: { ...nothing, ...result.data } }
  throw new HttpFailure(409, `The shared configuration has the wrong form at "${result.error.issues[0]?.path.join('.')}".`)
}

/** Without what a field changes by itself: a command that differs only in that is still the one that somebody else has written. */
export function commandsOf({ setupWorktree, projectActions }: SharedConfig): string[] {
  return [...setupWorktree, ...projectActions.map(({ command }) => command)].map((command) => withPlainLineEnds(command).trim())
}

/** Stands for everything in it that can run. Null: nothing can. */
export function hashOfCommands({ setupWorktree, projectActions }: SharedConfig): string | null {
  if (setupWorktree.length + projectActions.length === 0) return null
  return createHash('sha256')
    .update(JSON.stringify([setupWorktree, projectActions]))
    .digest('hex')
}
