/*
 * Keeps skill lists by directory, the selected skill and the draft in one store, and carries reads
 * and writes of skills to the server. The lists go through `catalogue`, which is built from the
 * store; a write hands it the request together with an `apply` step that works out the changed
 * list. Instructions and supporting files go through `fileTexts` instead: a read notes the text
 * under a key, and a later save has to use the same key. That key contains the directory, so the
 * directory is settled before anything is noted or saved.
 */
import type { z } from 'zod'
import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import type { ConfigWriteAnswer, newSkill, SkillDetailAnswer, SkillsAnswer } from '../../contract/config'
import { queueConfigRequest } from '../../runtime/opencode/request-limiter'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { type Catalogue, type CatalogueLists, type CatalogueWriteResult, createCatalogue, withEntry, withoutEntry } from './catalogue-store'
import { directoryOrDefault } from '../default-directory'
import { requestConfig } from '../config-requests'
import { EditedTexts } from './edited-texts'
import type { ForProject } from './for-project'
import { persistSelection } from '../choices/persisted-selection'
import { skillGroupFromPath, type SkillRecord, toSkillRecord } from './skill-records'

export type SkillDraft = { name: string } & z.output<typeof newSkill> & ForProject
/** `targetPath` moves the skill. */
export type SkillPatch = Partial<
  Pick<SkillDraft, 'description' | 'instructions' | 'supportingFiles' | 'disableModelInvocation'> & { targetPath: string }
>

/** A folder that is left out: the one of the active project. Null: the user's own skills. */
type Directory = string | null

export type SkillsState = {
  /** See `selectSkillsForDirectory`. */
  skillsByDirectory: CatalogueLists<SkillRecord>
  /** The skills of the active project. */
  skills: readonly SkillRecord[]
  isLoading: boolean
  selectedSkillName: string | null
  skillDraft: Partial<SkillDraft> | null
  setSelectedSkill(name: string | null): void
  setSkillDraft(draft: Partial<SkillDraft> | null): void

  /** Answers whether the list is current. */
  loadSkills(directory?: Directory): Promise<boolean>
  /**
   * Answers at once, without a request, so a skill whose list has not been read yet can come back
   * as undefined.
   */
  getSkillByName(name: string, directory?: Directory): SkillRecord | undefined

  // The calls below fail with a text for the user.
  getSkillDetail(name: string, directory?: Directory): Promise<SkillDetailAnswer>
  createSkill(draft: SkillDraft, directory?: Directory): Promise<CatalogueWriteResult>
  updateSkill(name: string, patch: SkillPatch, directory?: Directory): Promise<CatalogueWriteResult>
  renameSkill(name: string, newName: string, directory?: Directory): Promise<CatalogueWriteResult>
  /** `origin` tells skills of the same name apart. */
  deleteSkill(name: string, directory?: Directory, origin?: Partial<Pick<SkillRecord, 'scope' | 'source'>>): Promise<CatalogueWriteResult>
  readSupportingFile(name: string, path: string, directory?: Directory): Promise<string>
  /** `isNew`: refused when there is such a file. */
  writeSupportingFile(
    name: string,
    path: string,
    content: string,
    directory?: Directory,
    options?: { isNew?: boolean },
  ): Promise<ConfigWriteAnswer>
  deleteSupportingFile(name: string, path: string, directory?: Directory): Promise<ConfigWriteAnswer>
}

/**
 * Of the whole state only `selectedSkillName` is typed as persisted; lists and drafts start empty
 * with a new page.
 */
export const useSkillsStore = create<SkillsState>()(
  persist<SkillsState, [], [], Pick<SkillsState, 'selectedSkillName'>>(
    (set, get) => ({
      skillsByDirectory: {},
      skills: [],
      isLoading: false,
      selectedSkillName: null,
      skillDraft: null,
      setSelectedSkill: (selectedSkillName) => set({ selectedSkillName }),
      setSkillDraft: (skillDraft) => set({ skillDraft }),

      // `catalogue` is created further down and needs this store, so it may be used only inside
      // calls like this one, not while the store itself is being built.
      loadSkills: (directory) => catalogue.load(directory),
      getSkillByName: (name, directory) => catalogue.find(name, directory),

      // Notes the instructions it hands out, so that `updateSkill` can later tell what the user
      // started from.
      async getSkillDetail(name, given) {
        // Settled before the key is made: a folder left out and the same folder given by name must
        // lead to one key.
        const directory = directoryOrDefault(given)
        const detail = await fetchDetail(name, directory)
        fileTexts.note(JSON.stringify({ name, directory }), instructionsOf(detail))
        return detail
      },

      createSkill(draft, directory) {
        // Empty values are sent as undefined: a `supportingFiles` of [] or a
        // `disableModelInvocation` of false is treated as not given.
        const { name, description, instructions, scope, source, supportingFiles, disableModelInvocation, copyOf } = draft
        return catalogue.write(directory, {
          method: 'POST',
          path: skillPath(name),
          body: {
            name,
            description,
            instructions: instructions || undefined,
            scope,
            source,
            supportingFiles: supportingFiles?.length ? supportingFiles : undefined,
            disableModelInvocation: disableModelInvocation || undefined,
            copyOf,
          },
          notice: 'Creating skill...',
          apply: (skills) => changeSkill(skills, name, draft),
        })
      },

      updateSkill(name, { description, instructions, supportingFiles, targetPath, disableModelInvocation }, given) {
        const directory = directoryOrDefault(given)
        // A failed reading becomes null here, so it does not reject by itself.
        const read = () => fetchDetail(name, directory).then(instructionsOf, () => null)
        // The key must be built exactly as in `getSkillDetail`, with `name` before `directory`,
        // because JSON.stringify keeps the order of the properties.
        return fileTexts.save(JSON.stringify({ name, directory }), instructions, read, () =>
          catalogue.write(directory, {
            method: 'PATCH',
            path: skillPath(name),
            body: { description, instructions, supportingFiles, targetPath, disableModelInvocation },
            notice: 'Updating skill...',
            // Only what a list entry shows is passed on. Instructions and files are not part of a
            // `SkillRecord`, and scope and source stay as known.
            apply: (skills) => changeSkill(skills, name, { description, targetPath }),
          }),
        )
      },

      async renameSkill(name, newName, directory) {
        const result = await catalogue.write(directory, {
          method: 'PATCH',
          path: skillPath(name),
          body: { renameTo: newName },
          apply: (skills) => skills.map((skill) => (skill.name === name ? { ...skill, name: newName } : skill)),
        })
        // Read after the write, so a selection made in the meantime is kept. When the write
        // throws, this is not reached and the old name stays selected.
        if (get().selectedSkillName === name) set({ selectedSkillName: newName })
        return result
      },

      async deleteSkill(name, directory, origin = {}) {
        // Without an `origin` both query values are undefined, and the name alone says which skill
        // is meant.
        const result = await catalogue.write(directory, {
          method: 'DELETE',
          path: skillPath(name),
          query: { scope: origin.scope, source: origin.source },
          notice: 'Deleting skill...',
          apply: (skills) => withoutEntry(skills, name),
        })
        // Only the deleted skill loses the selection; another one that was selected during the
        // request stays.
        if (get().selectedSkillName === name) set({ selectedSkillName: null })
        return result
      },

      readSupportingFile: (name, path, directory) => readFile({ name, path, directory: directoryOrDefault(directory) }),

      writeSupportingFile(name, path, content, directory, options) {
        return writeFile({ name, path, directory: directoryOrDefault(directory) }, content, options)
      },

      async deleteSupportingFile(name, path, directory) {
        const file = { name, path, directory: directoryOrDefault(directory) }
        // An answer without a body becomes an empty object, so callers can read its fields without
        // a check for null.
        return ((await requestFile(file, { method: 'DELETE' })) ?? {}) as ConfigWriteAnswer
      },
    }),
    persistSelection('skills-store', 'selectedSkillName'),
  ),
)

// ---- requests

function skillPath(name: string): string {
  // Encoded so that a name remains one segment of the path: "a/b" becomes "a%2Fb".
  return `/api/config/skills/${encodeURIComponent(name)}`
}

async function fetchDetail(name: string, directory: string | null): Promise<SkillDetailAnswer> {
  return (await requestConfig(skillPath(name), { directory })) as SkillDetailAnswer
}

/**
 * Used both for noting and for reading again, so the two texts that are compared have the same
 * form.
 */
function instructionsOf({ sources }: SkillDetailAnswer): string {
  return sources.md.instructions ?? ''
}

/**
 * The whole object is turned into the key for `fileTexts`, so its properties have to be written in
 * this order wherever one is made, with the directory already settled.
 */
type SkillFile = { name: string; path: string; directory: string | null }

/**
 * Shared by instructions and supporting files. Their keys can't meet, as only those of files
 * contain a `path`.
 */
const fileTexts = new EditedTexts()
// After a reset, noted texts must not be compared with those of another runtime. An open draft is
// kept and loses only its `copyOf`; a null draft stays null.
registerRuntimeReset('caches', () => {
  fileTexts.forget()
  // Its original is not there.
  useSkillsStore.setState(({ skillDraft }) => ({ skillDraft: skillDraft && { ...skillDraft, copyOf: undefined } }))
})

/**
 * The file's path is encoded as a whole: "docs/a.md" becomes "docs%2Fa.md" and stays one segment
 * after "/files/".
 */
function requestFile({ name, path, directory }: SkillFile, options: Parameters<typeof requestConfig>[1]): Promise<unknown> {
  return requestConfig(`${skillPath(name)}/files/${encodeURIComponent(path)}`, { directory, ...options })
}

async function fetchText(file: SkillFile): Promise<string> {
  return ((await requestFile(file, {})) as { content: string }).content
}

async function readFile(file: SkillFile): Promise<string> {
  const text = await fetchText(file)
  fileTexts.note(JSON.stringify(file), text)
  return text
}

async function writeFile(file: SkillFile, content: string, { isNew }: { isNew?: boolean } = {}): Promise<ConfigWriteAnswer> {
  const key = JSON.stringify(file)
  // A new file has no earlier text to compare with, so the check is skipped and `isNew` goes to
  // the server. Otherwise the check comes before the PUT, as afterwards the other text would be
  // gone.
  if (!isNew) await fileTexts.assertUnchanged(key, content, () => fetchText(file).catch(() => null))
  const answer = await requestFile(file, { method: 'PUT', body: { content, isNew } })
  // Noted only once the PUT has succeeded: the next save then compares with the user's own text,
  // while after a failure the earlier one still counts.
  fileTexts.note(key, content)
  return (answer ?? {}) as ConfigWriteAnswer
}

// ---- the lists

const catalogue: Catalogue<SkillRecord, 'skillsByDirectory'> = createCatalogue<SkillRecord, 'skillsByDirectory', 'skills'>({
  store: useSkillsStore,
  byDirectory: 'skillsByDirectory',
  current: 'skills',
  async read(directory, signal, held) {
    const answer = (await queueConfigRequest(() =>
      requestConfig('/api/config/skills', { directory, signal, priority: 'low' }),
    )) as SkillsAnswer
    const skills = answer.skills.map(toSkillRecord)
    // A full answer replaces the list. Without OpenCode's skills it is marked as partial and
    // filled up from `held`, the entries of before.
    if (!answer.openCodeSkillsUnavailable) return { entries: skills }
    return { entries: keepUnrenamableSkills(skills, held), isPartial: true }
  },
  loadFailure: 'Failed to load skills:',
  attempts: 3,
  pauseStep: 200,
  distrustsEmpty: true,
  changes: { scope: 'skills', source: 'useSkillsStore' },
  refreshTexts: { text: 'Refreshing skills…', failureText: 'OpenCode refresh failed. Please retry.' },
})

export const { select: selectSkillsForDirectory, refreshWhenRestarted: refreshSkillsAfterRestart, refresh: refreshSkills } = catalogue

/** Only OpenCode knows of skills without a file that can be renamed: while it is silent, those of before stay. */
function keepUnrenamableSkills(skills: readonly SkillRecord[], held: readonly SkillRecord[]): SkillRecord[] {
  const names = new Set(skills.map(({ name }) => name))
  // With an answer of [a] and held skills a, b (not renamable) and c (renamable), the result is
  // [a, b]. c is dropped because it would be in the answer if it still existed, and a is not
  // doubled.
  return [...skills, ...held.filter(({ name, renamable }) => !renamable && !names.has(name))]
}

type SkillChange = Partial<Pick<SkillRecord, 'scope' | 'source' | 'description'> & { targetPath: string }>

/**
 * Serves creating and updating: what `change` leaves undefined comes from the known entry, then
 * from a default. A new skill with scope 'project' and no source gets path '', source 'opencode'
 * and `renamable` true. A blank description is kept, since ?? passes over only null and undefined.
 */
function changeSkill(skills: readonly SkillRecord[], name: string, change: SkillChange): SkillRecord[] {
  const known = skills.find((skill) => skill.name === name)
  // Worked out first because `group` is derived from it; a moved skill changes its group along
  // with its path.
  const path = change.targetPath ?? known?.path ?? ''
  return withEntry(skills, {
    name,
    path,
    scope: change.scope ?? known?.scope ?? 'user',
    source: change.source ?? known?.source ?? 'opencode',
    description: change.description ?? known?.description ?? '',
    group: skillGroupFromPath(path),
    renamable: known?.renamable ?? true,
    isForbidden: known?.isForbidden,
  })
}
