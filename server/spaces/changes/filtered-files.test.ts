/*
 * Follows one file with a git filter from a project into a space and back, with real repositories
 * and sed as the program. The space stores the file whole, storeAsProject turns it into what the
 * project would store, and the result is then written into the project. Who names the program
 * decides the outcome: the user's is run, the repository's is not, and then the writing is
 * refused.
 */
import { appendFileSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { requireCheckout } from '../../git/checkout'
import { runTestGit } from '../../git/test-git'
import { findChangedMeanwhile } from './changed-meanwhile'
import { storeAsProject } from './filtered-files'
import { SpaceRepository } from './space-repository'
import { prepareWriting, write } from './write-changes'

/**
 * Storing turns "whole one" into "reference one", and checking out turns it back, so the text
 * shows which way a file went.
 */
const filter = '[filter "keep"]\n  clean = sed s/^whole/reference/\n  smudge = sed s/^reference/whole/\n'

test.each([
  ['the user', 'reference two\n', []],
  ['the repository', 'whole two\n', ['large']],
])('a whole file out of a space is stored as the project stores it, by a program that %s names', async (who, stored, inTheWay) => {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'morvalen-filtered-')))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }))
  const root = join(folder, 'project')
  const git = (...args: string[]) => runTestGit(root, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args)
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'git.config'))
  runTestGit(folder, 'init', '--quiet', '--initial-branch=main', 'project')
  appendFileSync(who === 'the user' ? join(folder, 'git.config') : join(root, '.git/config'), filter)
  writeFileSync(join(root, '.gitattributes'), 'large filter=keep\n')
  writeFileSync(join(root, 'large'), 'whole one\n')
  git('add', '--all')
  git('commit', '--quiet', '--message', 'First')
  expect(git('show', 'HEAD:large')).toBe('reference one\n')

  const project = await requireCheckout(root)
  const repository = new SpaceRepository(join(folder, 'repository'))
  const start = await repository.create(project, 'clean')
  // Without the program.
  const inSpace = (...args: string[]) => runTestGit(join(folder, 'space'), '-c', 'user.name=a', '-c', 'user.email=a', ...args)
  // The clone doesn't take over the project's own settings either, so "whole two" is committed as
  // it stands.
  vi.stubEnv('GIT_CONFIG_GLOBAL', '/dev/null')
  runTestGit(folder, 'clone', '--quiet', 'repository', 'space')
  writeFileSync(join(folder, 'space', 'large'), 'whole two\n')
  inSpace('commit', '--quiet', '--all', '--message', 'Done')
  // storeAsProject reads the tree from the objects of this repository, so they have to be there
  // first.
  runTestGit(repository.folder, 'fetch', '--quiet', join(folder, 'space'), 'HEAD')
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'git.config'))

  const tree = await storeAsProject(project, repository, { start, tree: inSpace('rev-parse', 'HEAD^{tree}').trim() })
  expect(runTestGit(repository.folder, 'show', `${tree}:large`)).toBe(stored)
  // The disk still holds "whole one". Its id matches the stored "reference one" only if the
  // program runs, so without it the untouched file counts as changed.
  expect(await findChangedMeanwhile(project, await repository.compare(start, tree))).toEqual(inTheWay)
  const written = prepareWriting(project, repository, { from: start, to: tree, folder: join(folder, 'written') }).then(write)
  if (inTheWay.length > 0) return expect(written).rejects.toMatchObject({ code: 'filtered_in_the_way' })
  await written
  // The tree holds "reference two", so the program has run on the way out as well.
  expect(readFileSync(join(root, 'large'), 'utf8')).toBe('whole two\n')
  // Later changes find the file as it was written.
  expect(await findChangedMeanwhile(project, await repository.compare(tree, start))).toEqual([])
})
