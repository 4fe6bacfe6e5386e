/*
 * Serves the HTTP calls that list, show, create, change and delete skills and the files beside
 * their SKILL.md. Each handler first works out the target from the request; those that change
 * something then pass a callback to `write`, which reports the scope and folder of the skill
 * concerned. Listing and showing join the files on disk with what OpenCode itself reports, whereas
 * changes need a file on disk. Paths that come from a request go through `pathInside` before a
 * supporting file is read, written or removed.
 */
import type { SkillInfo } from '@opencode/client'
import type { Context } from 'hono'
import { lstat, mkdir, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { type ListedSkill, newSkill, type SkillDetailAnswer, skillFile, skillPatch, type SkillsAnswer } from '../../../src/contract/config'
import { withLineEndsOf } from '../../../src/lib/keep-line-ends'
import { matchesWildcards } from '../../../src/lib/wildcards'
import { fileCall } from '../../files/file-failures'
import { isBelow } from '../../files/paths'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import type { Room } from '../../services'
import { readGeneralRules } from '../definitions/agents'
import { renameChosen } from '../definitions/chosen-names'
import { changeDefinition, type DefinitionChange } from '../editing/definition-text'
import { readDocuments } from '../editing/documents'
import { putFolder } from '../editing/put-folder'
import { editText, readText } from '../editing/text-file'
import { checkName, pathInside, moveItem } from '../names'
import { type ConfigTarget, readTarget, findKnownTarget } from '../places'
import { readPolicies } from '../policies'
import { answerChange } from '../take-effect'
import {
  describeForeignSkill,
  findSkillFile,
  findSkillPath,
  findSkillPlaces,
  listSkillFiles,
  listSupportingFiles,
  readSupportingFiles,
  readUsedSkills,
  requireSkill,
  type SkillFile,
  skillFileName,
  type SkillPlace,
  skillPlaceFor,
} from './skill-files'
import { refuseNameOfCommand } from './shared-names'

/**
 * The field in SKILL.md behind `disableModelInvocation`. A false value is handed on as undefined,
 * so the field is either true or has no value.
 */
const onlyForUsers = 'disable-model-invocation'

export const skillsRoom: Room = ({ http }, services) => {
  const { openCode, workspace } = services
  const path = '/api/config/skills/:name'
  const filePath = `${path}/files/:file`
  const readName = (context: Context) => checkName(context.req.param('name') ?? '')
  // For handlers that cannot go on without a file on disk; a skill known to OpenCode alone does
  // not do here.
  const findOne = async (target: ConfigTarget, name: string) => requireSkill(await findSkillFile(openCode, target, { name }), name)

  http.get(
    '/api/config/skills',
    fileCall(async (context) => {
      return answerJson(await listSkills(openCode, await readTarget(context.req.raw, workspace)))
    }),
  )

  http.get(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const name = readName(context)
      const skill = await findSkillFile(openCode, target, { name })
      // Without a file in the known places OpenCode may still have the skill; `describeForeign`
      // answers 404 if it has not.
      return answerJson(skill ? await describeSkill(skill) : await describeForeign(openCode, target, name))
    }),
  )

  http.post(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { scope = 'user', source = 'opencode', copyOf, ...draft } = await readBody(context.req.raw, newSkill)
      return write(target, readName(context), async (name) => {
        // The name becomes one folder directly below the place, and a slash would make it two.
        if (name.includes('/')) throw new HttpFailure(400, 'The name of a skill cannot hold "/".')
        // Scope and source are part of the search, so the same name in another scope is no
        // hindrance here. Renaming is stricter and looks through all places.
        if (await findSkillFile(openCode, target, { name, scope, source })) throw nameTaken(name)
        await refuseNameOfCommand(openCode, target, name)
        const place = skillPlaceFor(target, scope, source)
        const { description, instructions = '', disableModelInvocation } = draft
        const fields = { name, description, [onlyForUsers]: disableModelInvocation || undefined }
        // The original may belong to another directory, hence a target of its own. Its text is the
        // base on which the new fields and instructions are set, and its supporting files come
        // along.
        const original = copyOf ? await findOne(await findKnownTarget(copyOf.directory, workspace), copyOf.name) : null
        const content = changeDefinition(skillFileName, original && (await readText(original.path)), { fields, text: instructions })
        const files = [...(draft.supportingFiles ?? []), ...(original ? await readSupportingFiles(original) : [])]
        await putFolder(join(place.folder, name), [{ path: skillFileName, content }, ...files])
        return place
      })
    }),
  )

  http.patch(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const patch = await readBody(context.req.raw, skillPatch)
      return write(target, readName(context), async (name) => {
        const found = await findOne(target, name)
        // A rename stands alone: other fields of such a patch are not looked at.
        if ('renameTo' in patch) {
          const newName = checkName(patch.renameTo.trim())
          await refuseNameOfCommand(openCode, target, newName)
          const renamed = await renameSkill(found, newName, await listSkillFiles(target.places))
          // Comes after the rename, so that settings which name the skill stay as they are if it
          // is refused or fails.
          await renameChosen(services, { kind: 'skill', name, newName }, renamed.scope)
          return renamed
        }
        const { description, instructions: text, disableModelInvocation, supportingFiles = [], targetPath } = patch
        // First what may be refused.
        for (const file of supportingFiles) await pathInside(dirname(found.path), file.path)
        // From here on `skill` carries the path after the move, so the edits below reach the file
        // in its new folder.
        const skill = targetPath === undefined ? found : await moveSkill(found, targetPath, findSkillPlaces(target.places))
        // A field left out of the patch is left out of the change as well, which differs from one
        // given as undefined: `disableModelInvocation: false` passes the key with no value.
        await changeSkill(skill, {
          text,
          fields: {
            ...(description !== undefined && { description }),
            ...(disableModelInvocation !== undefined && { [onlyForUsers]: disableModelInvocation || undefined }),
          },
        })
        for (const file of supportingFiles) await writeSupportingFile(skill, file.path, file.content)
        return skill
      })
    }),
  )

  http.delete(
    path,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { scope, source, path: wanted } = context.req.query()
      return write(target, readName(context), async (name) => {
        const find = (within?: string) => findSkillFile(openCode, target, { name, scope: within, source })
        // A path names the file exactly and wins over the scope. Without either, the project's
        // skill goes before one of the same name elsewhere: the first search asks for "project",
        // the second for no scope in particular.
        const found = wanted ? await findSkillPath(target, wanted) : ((await find(scope ?? 'project')) ?? (await find(scope)))
        const skill = requireSkill(found, name)
        // The folder of a group may be a skill itself.
        const holdsOthers = (await listSupportingFiles(skill)).some((file) => file.path.endsWith(`/${skillFileName}`))
        const folder = dirname(skill.path)
        // Of a link nothing goes but itself.
        const isKept = holdsOthers && !(await lstat(folder)).isSymbolicLink()
        // When other skills lie below, just the SKILL.md goes, and the folder stays with
        // everything else in it. Otherwise `recursive` is needed for the folder; on a link it
        // removes the link and leaves its target.
        await rm(isKept ? skill.path : folder, { recursive: true })
        return skill
      })
    }),
  )

  // ---- the files beside SKILL.md

  const readFileName = (context: Context) => context.req.param('file') ?? ''

  http.get(
    filePath,
    fileCall(async (context) => {
      const file = readFileName(context)
      const skill = await findOne(await readTarget(context.req.raw, workspace), readName(context))
      // `readText` gives null for a file that isn't there, which is told apart from an empty one:
      // that is answered with empty content.
      const content = await readText(await pathInside(dirname(skill.path), file))
      if (content === null) throw new HttpFailure(404, `${file} was not found.`, { code: 'file-not-found' })
      return answerJson({ content })
    }),
  )

  http.put(
    filePath,
    fileCall(async (context) => {
      const { content, isNew = false } = await readBody(context.req.raw, skillFile)
      const target = await readTarget(context.req.raw, workspace)
      const file = readFileName(context)
      // Refused before `write`, so nothing has been started for a request that cannot succeed.
      refuseSkillFile(file, 'The instructions have a field of their own.')
      return write(target, readName(context), async (name) => {
        const skill = await findOne(target, name)
        await writeSupportingFile(skill, file, content, isNew)
        return skill
      })
    }),
  )

  http.delete(
    filePath,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const file = readFileName(context)
      refuseSkillFile(file, 'A skill cannot be without its SKILL.md.')
      return write(target, readName(context), async (name) => {
        const skill = await findOne(target, name)
        // Without `recursive` and `force` this fails on a folder and on a missing file, and the
        // error goes to `fileCall`.
        await rm(await pathInside(dirname(skill.path), file))
        return skill
      })
    }),
  )

  // The callback returns the place after the change, and its `folder` is reported as the path. The
  // values are used as they are, which is why a deletion can return the skill it has just removed.
  function write(target: ConfigTarget, name: string, change: (name: string) => Promise<SkillPlace>): Promise<Response> {
    return answerChange(services, target, { event: 'skill.updated' }, async () => {
      const { scope, folder } = await change(name)
      return { scope, path: folder }
    })
  }
}

// ---- reading

/** One skill a name, as OpenCode has it: of several files it says which one counts. Folders of other tools that it doesn't read are left out. */
async function listSkills(openCode: OpenCodeLink, { directory, places }: ConfigTarget): Promise<SkillsAnswer> {
  // None of the three needs another's result. `known` is null when OpenCode's list could not be
  // had; the files alone then make up the answer.
  const [files, known, isForbidden] = await Promise.all([
    listSkillFiles(places),
    readUsedSkills(openCode, directory),
    readProhibitions(places),
  ])
  const skills = new Map<string, ListedSkill>()
  // First pass: the first file of a name counts, so the order of `files` matters. A folder of
  // another tool takes part if OpenCode reports at least one skill below it, or if nothing is
  // known of OpenCode.
  for (const file of files) {
    const isRead = file.source === 'opencode' || known === null || known.some(({ path }) => isBelow(path, file.folder))
    if (isRead && !skills.has(file.name)) skills.set(file.name, listFile(file))
  }
  // Second pass: OpenCode's choice replaces the first guess. With "deploy" in folders A and B, the
  // first pass takes A; if OpenCode reports the path in B, that entry takes over. A skill without
  // a file is added only if its name is still free.
  for (const info of known ?? []) {
    const file = files.find(({ path }) => path === info.path)
    if (file) skills.set(info.name, listFile(file))
    else if (!skills.has(info.name)) skills.set(info.name, describeForeignSkill(info, directory))
  }
  // Forbidden skills stay in the list with a mark, so they can still be shown and changed.
  const listed = [...skills.values()].map((skill) => (isForbidden(skill.name) ? { ...skill, isForbidden: true as const } : skill))
  return { skills: listed, ...(known === null && { openCodeSkillsUnavailable: true }) }
}

/** Which skills no agent may read: by a policy, or unless it has rules of its own. Of the rules for all the last one that fits decides. */
async function readProhibitions(places: ConfigTarget['places']): Promise<(name: string) => boolean> {
  // A damaged configuration is told of elsewhere.
  const rules = await readGeneralRules({ places }).catch(() => [])
  // What cannot be read counts as empty, so the list of skills still appears, with nothing
  // forbidden from that side.
  const isAgainstPolicy = readPolicies(await readDocuments(places).catch(() => []), 'skill.use')
  // A policy decides first. Then, with "*" denied and "docs" allowed after it, "docs" ends at the
  // allowing rule and all other names at the denying one; in the opposite order "docs" would be
  // denied too. With no rule that fits, the skill is not forbidden.
  return (name) =>
    isAgainstPolicy(name) ||
    rules.findLast(({ action, resource }) => matchesWildcards(action, 'skill') && matchesWildcards(resource, name))?.effect === 'deny'
}

/**
 * Fields are whatever the file holds, so a number or a list in this place counts as no
 * description.
 */
function readDescription({ fields }: Pick<SkillFile, 'fields'>): string | undefined {
  return typeof fields.description === 'string' ? fields.description : undefined
}

function listFile(skill: SkillFile): ListedSkill {
  const { name, path, scope, source } = skill
  return { name, path, scope, source, sources: { md: { description: readDescription(skill) } }, renamable: true }
}

/**
 * Of the fields only the names are sent. The switch has to be a real true: the text "true" reads
 * as false.
 */
async function describeSkill(skill: SkillFile): Promise<SkillDetailAnswer> {
  const { name, scope, source, path, fields, text: instructions } = skill
  return {
    name,
    scope,
    source,
    sources: {
      md: {
        exists: true,
        path,
        fields: Object.keys(fields),
        description: readDescription(skill),
        instructions,
        disableModelInvocation: fields[onlyForUsers] === true,
        supportingFiles: await listSupportingFiles(skill),
      },
    },
  }
}

/**
 * For skills without a file in the known places. It asks OpenCode anew, and as there is no folder
 * to look through, the list of supporting files is empty.
 */
async function describeForeign(openCode: OpenCodeLink, { directory }: ConfigTarget, name: string): Promise<SkillDetailAnswer> {
  const known = await readOpenCodeData<SkillInfo[]>(openCode, '/api/skill', directory)
  const info = known.find((skill) => skill.name === name)
  if (!info) throw new HttpFailure(404, `There is no skill "${name}".`, { code: 'gone' })
  const { scope, source, path, sources } = describeForeignSkill(info, directory)
  // The order matters: `sources.md` may replace the values before it, but not the instructions and
  // files after it.
  const md = { exists: true, path, fields: [], ...sources.md, instructions: info.content, supportingFiles: [] }
  return { name, scope, source, sources: { md } }
}

// ---- changing

function nameTaken(name: string): HttpFailure {
  // Shared by creating and renaming, so that both answer with the same code and the name in
  // question.
  return new HttpFailure(409, `There is a skill "${name}" already.`, { code: 'name-taken', name })
}

/**
 * Takes just a path, so that it also works on a file that has been renamed or moved since it was
 * found. Null content means the file has gone in the meantime; throwing then keeps a new one from
 * being written in its place.
 */
async function changeSkill({ path }: Pick<SkillFile, 'path'>, change: DefinitionChange): Promise<void> {
  await editText(path, (content) => {
    if (content === null) throw new HttpFailure(404, `${path} was deleted meanwhile.`, { code: 'gone' })
    return changeDefinition(path, content, change)
  })
}

/**
 * Letter case is ignored because on some disks "skill.md" and "SKILL.md" are the same file.
 */
function refuseSkillFile(file: string, reason: string): void {
  if (file.toLowerCase() === skillFileName.toLowerCase()) throw new HttpFailure(400, reason)
}

/**
 * `present` is null when the file does not exist yet. The test for `isNew` sits inside the edit,
 * so it judges the content that the edit itself has read, not an earlier look.
 */
async function writeSupportingFile({ path }: Pick<SkillFile, 'path'>, file: string, content: string, isNew = false): Promise<void> {
  await editText(await pathInside(dirname(path), file), (present) => {
    if (isNew && present !== null) throw new HttpFailure(409, `There is a file ${file} already.`, { code: 'file-already-exists' })
    return withLineEndsOf(present, content)
  })
}

/** The folder gets the new name too, and its old one back when the file cannot be changed. */
async function renameSkill(skill: SkillFile, name: string, all: SkillFile[]): Promise<SkillFile> {
  if (name.includes('/')) throw new HttpFailure(400, 'The name of a skill cannot hold "/".')
  if (all.some((other) => other.name === name)) throw nameTaken(name)
  const folder = dirname(skill.path)
  // The new folder is a sibling of the old: "group/old" becomes "group/new", and the group stays.
  const newFolder = join(dirname(folder), name)
  // The folder can bear the new name already while the field in SKILL.md differs. Then only the
  // field is changed, and there is nothing to move back on failure.
  if (newFolder !== folder) await moveItem(folder, newFolder)
  // The folder is moved first, so the edit must use the new path. The error is thrown again after
  // the way back, so the caller does not go on to rename the settings.
  await changeSkill({ path: join(newFolder, skillFileName) }, { fields: { name } }).catch(async (error) => {
    if (newFolder !== folder) await rename(newFolder, folder)
    throw error
  })
  // Name and path in here are still the old ones; the caller goes on with scope and folder, which
  // a rename does not touch.
  return skill
}

/** `targetPath` names the SKILL.md or its folder. Only folders in which OpenCode looks for skills will do. */
async function moveSkill(skill: SkillFile, targetPath: string, places: SkillPlace[]): Promise<SkillPlace & { path: string }> {
  const folder = targetPath.endsWith(`/${skillFileName}`) ? dirname(targetPath) : targetPath
  // The place found also gives the moved skill its scope and source, so a move can change both.
  const place = places.find((candidate) => isBelow(folder, candidate.folder))
  if (!place) throw new HttpFailure(400, 'OpenCode does not look for skills there.')
  // Cuts off the place and its slash: "/p/skills/web/forms" in "/p/skills" leaves "web/forms",
  // which is then checked against the place.
  const target = await pathInside(place.folder, folder.slice(place.folder.length + 1))
  // Already there: nothing is moved, and the caller goes on with its other changes.
  if (target === dirname(skill.path)) return skill
  // Makes the folders above the target, not the target itself, which the move puts there.
  await mkdir(dirname(target), { recursive: true })
  await moveItem(dirname(skill.path), target)
  return { ...place, path: join(target, skillFileName) }
}
