import { lateModule } from '../../ui/late-module'

// How sessions are archived, deleted and exported is much code, which no window needs before somebody wants it.

const questions = lateModule(() => import('./session-questions'))

type Questions = NonNullable<ReturnType<typeof questions.get>>

function whenThere(ask: (module: Questions) => void): void {
  const present = questions.get()
  if (present) ask(present)
  else void questions.load().then((module) => module && ask(module))
}

export const requestSessionRemoval: Questions['requestSessionRemoval'] = (...asked) =>
  whenThere((module) => module.requestSessionRemoval(...asked))

export const requestBulkRemoval: Questions['requestBulkRemoval'] = (...asked) => whenThere((module) => module.requestBulkRemoval(...asked))

export const requestFolderDeletion: Questions['requestFolderDeletion'] = (...asked) =>
  whenThere((module) => module.requestFolderDeletion(...asked))
