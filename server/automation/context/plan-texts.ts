import type { Stats } from 'node:fs'
import { lstat, readdir, rm } from 'node:fs/promises'
import { extname, join, resolve } from 'node:path'
import { longestPlan, type ProjectPlan } from '../../../src/contract/project-context'
import { fewAtATime } from '../../../src/lib/in-turn'
import { editText, readText } from '../../config/editing/text-file'
import { isBelow, resolveLinks } from '../../files/paths'
import { HttpFailure } from '../../http/failure'
import type { ProjectPlace } from '../../projects/project-of-folder'
import { readSharedConfig } from '../../projects/shared-config'
import { writeFileSafely } from '../../storage/json-file'
import { type ContextShelf, shortName, type StoredPlan } from './context-shelf'

// The texts of plans: the user's own lie with the server, shared ones are files of the repository.

const mostSharedPlans = 500

/** A link in the repository must not make the server read or write elsewhere. */
export async function findSharedFolder({ path }: ProjectPlace): Promise<string | null> {
  const { plansDir } = await readSharedConfig(path)
  if (!plansDir) return null
  const [place, root] = await Promise.all([resolveLinks(resolve(path, plansDir)), resolveLinks(path)])
  return isBelow(place, root) ? place : null
}

export async function listSharedFiles({ sharedFolder }: ContextShelf): Promise<string[]> {
  const entries = sharedFolder ? await readdir(sharedFolder, { withFileTypes: true }).catch(() => []) : []
  const files = entries.filter((entry) => entry.isFile() && extname(entry.name).toLowerCase() === '.md')
  return files
    .map(({ name }) => name)
    .sort()
    .slice(0, mostSharedPlans)
}

const ownPath = ({ folder }: ContextShelf, id: string) => join(folder, `${shortName(id)}.md`)

export type PlanFile = { path: string; text: string; createdAt: number }

async function findPlanFile(shelf: ContextShelf, { id, sharedAs }: StoredPlan): Promise<{ path: string; stats: Stats } | null> {
  if (sharedAs && !shelf.sharedFolder) return null
  const path = sharedAs ? join(shelf.sharedFolder!, sharedAs) : ownPath(shelf, id)
  const stats = await lstat(path).catch(() => null)
  return stats?.isFile() && stats.size <= 4 * longestPlan ? { path, stats } : null
}

/** Null: there is none any more, or not on the branch that is checked out. */
export async function readPlanFile(shelf: ContextShelf, plan: StoredPlan): Promise<PlanFile | null> {
  const found = await findPlanFile(shelf, plan)
  const text = found && (await readText(found.path))
  return text === null ? null : { path: found!.path, text, createdAt: found!.stats.birthtimeMs || found!.stats.mtimeMs }
}

export type PlanDescription = Pick<ProjectPlan, 'title' | 'progress' | 'createdAt'>

/** By path, with the state of the file that it tells of. */
const descriptions = new Map<string, { state: string; description: PlanDescription }>()
const inFew = fewAtATime(8)

/** Null as above. All plans are listed after each change, and a repository may bring hundreds of long ones: they are read once. */
export async function describePlanFile(shelf: ContextShelf, plan: StoredPlan): Promise<PlanDescription | null> {
  const found = await findPlanFile(shelf, plan)
  if (!found) return null
  const {
    path,
    stats: { ino, size, ctimeMs },
  } = found
  const state = [ino, size, ctimeMs].join(' ')
  const known = descriptions.get(path)
  if (known?.state === state) return known.description
  return inFew(async () => {
    const file = await readPlanFile(shelf, plan)
    if (!file) return null
    const description = describeText(file)
    descriptions.set(path, { state, description })
    return description
  })
}

export const describeText = ({ text, createdAt }: PlanFile): PlanDescription => ({ ...describePlan(text), createdAt })

/** `edit` gets the text as it is at that moment, and may refuse by throwing. */
export async function changePlanText(shelf: ContextShelf, plan: StoredPlan, edit: (held: string) => string): Promise<void> {
  const file = await readPlanFile(shelf, plan)
  await editText(file?.path ?? ownPath(shelf, plan.id), (held) => {
    if (held === null) throw new HttpFailure(404, 'This plan is gone.', { code: 'gone' })
    return edit(held)
  })
}

export async function writeOwnText(shelf: ContextShelf, id: string, text: string): Promise<void> {
  await writeFileSafely(ownPath(shelf, id), text)
}

/** Answers the name that the file has got. */
export async function writeSharedText(folder: string, title: string, text: string): Promise<string> {
  const taken = new Set((await readdir(folder).catch(() => [])).map((name) => name.toLowerCase()))
  const plain =
    title
      .toLowerCase()
      .replace(/[^\p{L}\p{N}]+/gu, '-')
      .replace(/^-+|-+$/g, '')
      .slice(0, 60) || 'plan'
  let name = `${plain}.md`
  for (let count = 2; taken.has(name.toLowerCase()); count += 1) name = `${plain}-${count}.md`
  await editText(join(folder, name), (held) => {
    if (held !== null) throw new HttpFailure(409, 'Another file has this name by now. Try again.')
    return text
  })
  return name
}

export async function removePlanText(shelf: ContextShelf, plan: StoredPlan): Promise<void> {
  const file = await readPlanFile(shelf, plan)
  if (file) await rm(file.path, { force: true })
}

/** What is there by now stays: another window has brought it back, or it is the file of somebody else. */
export async function putPlanTextBack(shelf: ContextShelf, plan: StoredPlan, text: string): Promise<void> {
  const putBack = (path: string) => editText(path, (held) => held ?? text, { isPrivate: !plan.sharedAs })
  if (!plan.sharedAs) return putBack(ownPath(shelf, plan.id))
  if (!shelf.sharedFolder) throw new HttpFailure(409, 'The project has no folder for shared plans any more.', { code: 'no-plan-folder' })
  await putBack(join(shelf.sharedFolder, plan.sharedAs))
}

// ---- what a text says of itself

const fence = /^ {0,3}(`{3,}|~{3,})/
const longestTitle = 200
/** So much of a line is looked through for a heading: one of many thousand spaces would hold up the whole server. */
const longestHeading = 2 * longestTitle

export function describePlan(text: string): Pick<ProjectPlan, 'title' | 'progress'> {
  let [done, total, closing] = [0, 0, '']
  let [heading, firstLine] = ['', '']
  for (const line of text.split('\n')) {
    const mark = fence.exec(line)?.[1]
    if (mark && (!closing || mark.startsWith(closing))) closing = closing ? '' : mark
    if (closing || mark) continue
    firstLine ||= line.trim()
    heading ||= /^ {0,3}#{1,6}\s+(.+?)\s*#*$/.exec(line.slice(0, longestHeading))?.[1] ?? ''
    const box = /^\s*(?:[-*+]|\d+[.)])\s+\[([ xX])\]\s/.exec(`${line} `)?.[1]
    if (!box) continue
    total += 1
    if (box !== ' ') done += 1
  }
  return { title: (heading || firstLine || 'Untitled').slice(0, longestTitle), ...(total > 0 && { progress: { done, total } }) }
}
