/*
 * Serves the editor's themes over HTTP. Those that people added are listed, stored and deleted
 * through one ThemeFolder, and those of the catalogue are searched and fetched through one
 * ThemeCatalog. Fetching a package stores nothing: a theme is kept only once it is posted by
 * itself.
 */
import { join } from 'node:path'
import { themeAnswer, themeExtension, themeSizeLimit } from '../../src/contract/themes'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { ThemeCatalog } from './theme-catalog'
import { ThemeFolder } from './theme-folder'

/** What goes round the theme in the body of a request. */
const wrapping = 1024

export const themesRoom: Room = ({ http }, { environment, log }) => {
  const themes = new ThemeFolder(join(environment.dataDirectory, 'themes'))
  const catalog = new ThemeCatalog(log, environment.themeRegistryUrl)

  http.get('/api/config/themes', async () => answerJson({ themes: await themes.list() }))

  http.post('/api/config/themes', async (context) => {
    // The limit counts the whole body, so the wrapping comes on top of what a theme may weigh. A
    // 413 is put in terms of the theme; any other failure passes on unchanged.
    const { theme } = await readBody(context.req.raw, themeAnswer, themeSizeLimit + wrapping).catch((error: unknown) => {
      const isTooLarge = error instanceof HttpFailure && error.status === 413
      throw isTooLarge ? new HttpFailure(413, `A theme may have at most ${themeSizeLimit / 1024} KB.`) : error
    })
    return answerJson({ theme: await themes.add(theme) })
  })

  http.delete('/api/config/themes/:id', async (context) => {
    if (!(await themes.remove(context.req.param('id')))) throw new HttpFailure(404, 'There is no such theme.')
    return answerJson({ success: true })
  })

  http.get('/api/config/themes/catalog/search', async (context) => {
    return answerJson(await catalog.search(context.req.query('q') ?? ''))
  })

  http.post('/api/config/themes/catalog/package', async (context) => {
    return answerJson({ items: await catalog.files(await readBody(context.req.raw, themeExtension)) })
  })
}
