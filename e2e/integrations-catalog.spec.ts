/*
 * Takes the catalog of integrations through its whole round with a real configuration file in the
 * workspace's home: a name that is taken, a server with a token, one that wants a sign-in, and one
 * that brings skills. The file is written before the window opens and read again after the steps
 * that change it, so what is checked is what was stored and not only what is shown. Git and the
 * answer about one server's status are redirected, which spares the test a download and an
 * account. The steps build on each other and cannot be reordered.
 */
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { openSettings } from './panels-and-settings'
import { createRepository, expect, git, openWindow, test } from './workspace'

test('integrations are set up in one step, tell what they need, and leave the user’s own servers alone', async ({ page, workspace }) => {
  const folder = join(workspace.home, '.config/opencode')
  const file = join(folder, 'opencode.json')
  // This server has the name that the catalog would use for Playwright, but another command. It
  // must come through all later steps unchanged.
  const own = { type: 'local', command: ['my-own-browser'] }
  await mkdir(folder, { recursive: true })
  await writeFile(file, JSON.stringify({ mcp: { servers: { playwright: own } } }))
  const repository = await createRepository(join(workspace.home, 'chrome-devtools-mcp.git'))
  for (const name of ['chrome-devtools', 'a11y-debugging', 'debug-optimize-lcp', 'memory-leak-debugging']) {
    await mkdir(join(repository, 'skills', name), { recursive: true })
    await writeFile(join(repository, 'skills', name, 'SKILL.md'), `---\nname: ${name}\ndescription: Looks for barriers\n---\nLook.\n`)
  }
  await git(repository, 'add', '.')
  await git(repository, 'commit', '--message=Add skills')
  await writeFile(
    join(workspace.home, '.gitconfig'),
    `[url "file://${workspace.home}/"]\n\tinsteadOf = https://github.com/ChromeDevTools/\n`,
  )
  // Reads the file anew at each call, since the steps in between change it.
  const readServers = async () => (JSON.parse(await readFile(file, 'utf8')) as { mcp: { servers: object } }).mcp.servers
  // One that lets nobody in without an account.
  await page.route(/\/api\/mcp(\?|$)/, async (route) => {
    const response = await route.fetch()
    const answer = (await response.json()) as { data: { name: string }[] }
    const data = answer.data.map((server) =>
      server.name === 'sentry' ? { ...server, status: { status: 'needs_auth' }, integrationID: 'lantern' } : server,
    )
    // Passing `response` keeps the status and headers of the real answer; only the body is
    // replaced, and in it only the entry for `sentry`.
    await route.fulfill({ response, json: { ...answer, data } })
  })

  await openWindow(page)
  const settings = await openSettings(page, 'MCP servers')
  await settings.getByRole('button', { name: 'Browse integrations' }).click()
  const catalog = page.getByRole('region', { name: 'Integrations' })
  await expect(catalog.getByText('Name in use')).toBeVisible()
  // With the name taken, the catalog must not offer a setup that would replace the user's entry.
  await expect(catalog.getByRole('button', { name: 'Set up Playwright' })).toHaveCount(0)

  // A program runs only once somebody has seen which one. What was typed before outlives a look elsewhere.
  await catalog.getByRole('searchbox').fill('tables')
  await catalog.getByRole('button', { name: 'Set up Supabase' }).click()
  const supabase = page.getByRole('region', { name: 'Supabase' })
  await supabase.getByLabel('Project ID').fill('harbour')
  await supabase.getByRole('button', { name: 'All integrations' }).click()
  await expect(catalog.getByRole('searchbox')).toHaveValue('tables')
  await catalog.getByRole('searchbox').press('Escape')
  await catalog
    .getByRole('region', { name: 'Featured' })
    .getByRole('button', { name: /^Supabase/ })
    .click()
  // Only the token is filled in here. The project ID was typed before the detour through the
  // catalog, and the command expected below still contains `harbour`.
  await supabase.getByLabel('Access token').fill('salt')
  await supabase.getByRole('button', { name: 'Set up' }).click()
  const question = page.getByRole('dialog', { name: 'Set up Supabase?' })
  await expect(question).toContainText('npx -y @supabase/mcp-server-supabase@latest --project-ref=harbour')
  await question.getByRole('button', { name: 'Set up' }).click()
  await expect(supabase.getByRole('button', { name: 'Remove' })).toBeVisible()
  const command = ['npx', '-y', '@supabase/mcp-server-supabase@latest', '--project-ref=harbour']
  // The token belongs in the environment and not in the command, which the question has shown on
  // screen. As the whole object is compared, a changed `playwright` entry would fail here, too.
  expect(await readServers()).toEqual({
    playwright: own,
    supabase: { type: 'local', command, environment: { SUPABASE_ACCESS_TOKEN: 'salt' } },
  })

  await supabase.getByRole('button', { name: 'All integrations' }).click()
  await catalog.getByRole('button', { name: 'Set up Sentry' }).click()
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  const sentry = page.getByRole('region', { name: 'Sentry' })
  await expect(sentry.getByText('Sign in with the browser')).toBeVisible()

  await sentry.getByRole('button', { name: 'Remove' }).click()
  await page.getByRole('dialog', { name: 'Remove Sentry?' }).getByRole('button', { name: 'Remove' }).click()
  await expect(sentry.getByRole('button', { name: 'Set up' })).toBeVisible()
  // Removing one server takes out its entry alone; the user's own and the one set up before
  // remain.
  expect(Object.keys(await readServers())).toEqual(['playwright', 'supabase'])

  // A server with its skills, which lie in a repository.
  await sentry.getByRole('button', { name: 'All integrations' }).click()
  await catalog.getByRole('button', { name: 'Set up Chrome DevTools' }).click()
  await page.getByRole('dialog', { name: 'Set up Chrome DevTools?' }).getByRole('button', { name: 'Set up' }).click()
  await catalog.getByRole('button', { name: /^Chrome DevTools/ }).click()
  const devtools = page.getByRole('region', { name: 'Chrome DevTools' })
  await devtools.getByRole('button', { name: 'Open a11y-debugging in settings' }).click()
  await expect(page.getByRole('dialog', { name: 'Settings' }).getByText('Looks for barriers').first()).toBeVisible()
  await page.keyboard.press('Escape')
  await devtools.getByRole('button', { name: 'Remove' }).click()
  // The question names the skills as well, because removing this integration concerns more than
  // the server.
  await expect(page.getByRole('dialog', { name: 'Remove Chrome DevTools?' })).toContainText('skills/a11y-debugging')
  await page.getByRole('dialog', { name: 'Remove Chrome DevTools?' }).getByRole('button', { name: 'Remove' }).click()
  await expect(devtools.getByRole('button', { name: 'Set up' })).toBeVisible()
})
