/*
 * Keeps one image file per project in the data directory and serves, replaces, removes or
 * discovers it over HTTP. The bytes lie in a file named after the project id, while their source
 * and time stand as iconImage in the settings; an icon is served only when both exist. Every write
 * goes through one queue that touches the file first and the settings second, and then answers
 * with the new settings.
 */
import { createHash } from 'node:crypto'
import { readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { discoverProjectIconRequest, maxProjectIconBytes, projectIconRequest, projectIconTypes } from '../../../src/contract/projects'
import { oneAtATime } from '../../../src/lib/in-turn'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Room } from '../../services'
import { settingsAnswer } from '../../settings/settings-answer'
import { writeFileSafely } from '../../storage/json-file'
import { changeProjects, findProject, waitForProject } from '../known-projects'
import { findProjectIcon } from './find-icon'
import { iconTypeOf, tintDrawing } from './icon-image'

type IconImage = { source: 'custom' | 'discovered'; updatedAt: number }

/** The images that stand for projects: chosen by the user, or found in the project. */
export const projectIconsRoom: Room = ({ http }, services) => {
  const { environment, settings } = services
  const path = '/api/projects/:projectId/icon'
  const fileOf = (projectId: string) => {
    // The id comes straight from the URL, so it is hashed: the name is always 64 hex digits, and
    // no slash or dots of an id can reach the path.
    return join(environment.dataDirectory, 'project-icons', createHash('sha256').update(projectId).digest('hex'))
  }

  const inTurn = oneAtATime()
  /** One image after the other: the record must tell of the one that was written last. */
  const change = async (projectId: string, update: () => Promise<IconImage | null>) => {
    await inTurn(async () => {
      // The file step comes first. If it throws, the settings keep their former record. A null
      // from it is stored as iconImage, which the GET below treats as no icon.
      const iconImage = await update()
      await changeProjects(settings, [{ type: 'edit', id: projectId, set: { iconImage }, unset: [] }])
    })
    return answerJson({ settings: settingsAnswer(services) })
  }

  http.get(path, async (context) => {
    const projectId = context.req.param('projectId')
    const image = await readFile(fileOf(projectId)).catch(() => null)
    const project = findProject(settings, projectId)
    if (!image || !project?.iconImage) throw new HttpFailure(404, 'This project has no icon.')
    const type = iconTypeOf(image) ?? 'application/octet-stream'
    const color = context.req.query('color') ?? ''
    // Only a discovered SVG is tinted; one that the user chose keeps its colours. "#1a2b3c" passes
    // the pattern, while "red" or a missing colour leaves the drawing as it is.
    const isTinted = type === 'image/svg+xml' && project.iconImage.source === 'discovered' && /^#[0-9a-f]{3,8}$/i.test(color)
    return new Response(isTinted ? tintDrawing(image.toString('utf8'), color) : new Uint8Array(image), {
      headers: {
        'content-type': type,
        'cache-control': 'private, no-cache',
        'x-content-type-options': 'nosniff',
        // Drawings may carry scripts. Opened by themselves they must not run any.
        'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'; sandbox",
      },
    })
  })

  http.put(path, async (context) => {
    const image = readImage((await readBody(context.req.raw, projectIconRequest)).dataUrl)
    // The image has been checked by now, so a bad one is refused without the wait for an unknown
    // project.
    const { id } = await waitForProject(settings, context.req.param('projectId'))
    return change(id, async () => {
      await writeFileSafely(fileOf(id), image)
      return { source: 'custom', updatedAt: Date.now() }
    })
  })

  http.delete(path, async (context) => {
    const { id } = await waitForProject(settings, context.req.param('projectId'))
    return change(id, async () => {
      // With force, a file that is already gone is no error, so deleting twice works.
      await rm(fileOf(id), { force: true })
      return null
    })
  })

  http.post(`${path}/discover`, async (context) => {
    const { force } = await readBody(context.req.raw, discoverProjectIconRequest)
    const { id, path: folder, iconImage } = await waitForProject(settings, context.req.param('projectId'))
    // An image that the user chose stays unless the call insists. A discovered one is looked for
    // again.
    if (iconImage?.source === 'custom' && !force) return answerJson({ skipped: true })
    const image = await findProjectIcon(folder)
    if (!image) return answerJson({ reason: 'The project has no favicon or logo.' })
    return change(id, async () => {
      await writeFileSafely(fileOf(id), image)
      return { source: 'discovered', updatedAt: Date.now() }
    })
  })
}

/** The picture in a data: address. Its bytes must be what it says they are. */
function readImage(dataUrl: string): Buffer {
  const comma = dataUrl.indexOf(',')
  // For "data:image/png;base64,AAAA" the comma is at 21 and the type is "image/png". A further
  // parameter such as ";charset=utf-8" does not match and ends in the 400 below.
  const type = /^data:([^;]+);base64$/i.exec(dataUrl.slice(0, comma))?.[1]
  if (!projectIconTypes.some((known) => known === type))
    throw new HttpFailure(400, 'Only PNG, JPEG, and SVG are supported', { code: 'icon-type' })
  const image = Buffer.from(dataUrl.slice(comma + 1), 'base64')
  // The limit counts decoded bytes, not the longer base64 text.
  if (image.length > maxProjectIconBytes) throw new HttpFailure(413, 'Icon exceeds size limit (5 MB)', { code: 'icon-size' })
  if (iconTypeOf(image) !== type)
    throw new HttpFailure(400, 'The file is not an image of the type that it claims to be.', { code: 'icon-type' })
  return image
}
