import { mostProjectRepositories, projectRepositoriesSchema, type ProjectRepository } from '../../contract/git'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { normalizePath } from '../../lib/paths'
import { callServer } from '../../runtime/call-server'
import { opencodeClient } from '../../runtime/opencode/client'
import { captureRuntime, type RuntimeGuard } from '../../runtime/runtime-guard'

// A sidebar asks git the same of all its projects in one moment. Such questions travel together, the one about the open folder
// in the first request, and the next goes only when that one is answered: the server has others to serve.

type Answer = (repository: ProjectRepository | Promise<ProjectRepository>) => void
type Questions = { runtime: RuntimeGuard; waiting: Map<string, Answer[]> }

const collectingTime = 8

let open: Questions | null = null

/** What git says of the repository that the folder lies in. Rejects when it can't be asked. */
export function readRepository(directory: string): Promise<ProjectRepository> {
  const questions = open?.runtime.isCurrent() ? open : begin()
  return new Promise((answer) => {
    questions.waiting.set(directory, [...(questions.waiting.get(directory) ?? []), answer])
  })
}

function begin(): Questions {
  const questions: Questions = { runtime: captureRuntime(), waiting: new Map() }
  open = questions
  setTimeout(() => void send(questions), collectingTime)
  return questions
}

async function send(questions: Questions): Promise<void> {
  if (open === questions) open = null
  const current = normalizePath(opencodeClient.getDirectory())
  const waiting = [...questions.waiting].sort(([one], [other]) => Number(other === current) - Number(one === current))
  // An isolated space answers for its own folders, and knows no others.
  const places = new Set(waiting.map(([directory]) => spaceIdOfDirectory(directory)))
  for (const place of places)
    await sendPart(
      waiting.filter(([directory]) => spaceIdOfDirectory(directory) === place),
      questions.runtime,
    )
}

async function sendPart(waiting: readonly [string, Answer[]][], runtime: RuntimeGuard): Promise<void> {
  for (let start = 0; start < waiting.length; start += mostProjectRepositories) {
    const part = waiting.slice(start, start + mostProjectRepositories)
    const reading = ask(
      part.map(([directory]) => directory),
      runtime,
    )
    for (const [directory, answers] of part) for (const answer of answers) answer(reading.then((found) => pick(found, directory)))
    await reading.catch(() => {})
  }
}

async function ask(directories: string[], runtime: RuntimeGuard): Promise<ProjectRepository[]> {
  runtime.assertCurrent()
  const call = { method: 'POST', directory: directories[0], body: { directories } }
  return (await callServer('/api/git/project-repositories', projectRepositoriesSchema, call)).projects
}

function pick(repositories: readonly ProjectRepository[], directory: string): ProjectRepository {
  const found = repositories.find((repository) => repository.directory === directory)
  if (!found || found.error) throw new Error(found?.error ?? 'The server said nothing of this folder.')
  return found
}
