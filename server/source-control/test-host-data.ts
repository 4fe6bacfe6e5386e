// What the scripted GitHub and GitLab of tests hold. Tests put in what they need, and look at what is there afterwards.

export type TestComment = { id: number; author: string; body: string; createdAt: string }
export type TestThread = { id: string; path: string | null; line: number | null; isResolved: boolean; comments: TestComment[] }
export type TestRun = {
  name: string
  status: 'queued' | 'in_progress' | 'completed'
  conclusion: string | null
  steps?: { name: string; conclusion: string }[]
  annotations?: { message: string; path: string; line: number }[]
  summary?: string
  /** At GitLab: of a pipeline that the first one has started, or of another system. "nowhere": it has spoiled the pipeline before a job began. */
  from?: 'child' | 'outside' | 'nowhere'
}

export type TestItem = {
  kind: 'issue' | 'pull'
  number: number
  title: string
  body: string
  author: string
  /** "closed" ones of pull requests may be merged. */
  state: 'open' | 'closed'
  stateReason?: 'completed' | 'not_planned'
  labels: string[]
  assignees: string[]
  createdAt: string
  updatedAt: string
  closedAt: string | null
  comments: TestComment[]
  // Of pull requests
  isMerged: boolean
  isDraft: boolean
  head: string
  base: string
  headSha: string
  /** "ada/quay" */
  headRepo: string
  mergeState: 'clean' | 'dirty' | 'blocked'
  runs: TestRun[]
  reviews: (TestComment & { verdict: 'approved' | 'changes_requested' | 'commented'; sha: string })[]
  threads: TestThread[]
  reviewers: string[]
}

export type TestRepository = {
  owner: string
  name: string
  parent: string | null
  labels: string[]
  branches: string[]
  items: TestItem[]
  /** Null: it is too large for the host. Empty at GitLab: the server tells changes only by files. */
  diff: string | null
  /** By path, at every commit. */
  files?: Record<string, string>
  isHidden?: boolean
}

export const labelColors: Record<string, string> = { bug: 'd73a4a', 'help wanted': '008672' }

export class TestHostData {
  readonly repositories = new Map<string, TestRepository>()
  readonly #formerNames = new Map<string, string>()
  #lastId = 1000
  #clock = Date.parse('2026-01-01T00:00:00Z')
  #lastComment = 0

  nextId(): number {
    return ++this.#lastId
  }

  addRepository(path: string, more: Partial<TestRepository> = {}): TestRepository {
    const [owner, name] = [path.slice(0, path.lastIndexOf('/')), path.slice(path.lastIndexOf('/') + 1)]
    const repository = { owner, name, parent: null, labels: Object.keys(labelColors), branches: ['main'], items: [], diff: '', ...more }
    this.repositories.set(path.toLowerCase(), repository)
    return repository
  }

  /** Also by a name that it had before. */
  find(path: string): TestRepository | undefined {
    return this.repositories.get((this.#formerNames.get(path.toLowerCase()) ?? path).toLowerCase())
  }

  rename(path: string, name: string): void {
    const repository = this.find(path)!
    this.repositories.delete(path.toLowerCase())
    const now = `${repository.owner}/${name}`
    this.#formerNames.set(path.toLowerCase(), now)
    for (const item of repository.items) if (item.headRepo === path) item.headRepo = now
    this.repositories.set(now.toLowerCase(), Object.assign(repository, { name }))
  }

  mayRead(path: string | null): boolean {
    return path !== null && !this.find(path)?.isHidden
  }

  /** Each is newer than the one before. */
  addItem(path: string, item: Partial<TestItem> & Pick<TestItem, 'kind'>): TestItem {
    const repository = this.find(path)!
    const number = item.number ?? Math.max(0, ...repository.items.map((other) => other.number)) + 1
    const time = new Date((this.#clock += 60_000)).toISOString()
    const added: TestItem = {
      number,
      title: `Item ${number}`,
      body: '',
      author: 'ada',
      state: 'open',
      labels: [],
      assignees: [],
      createdAt: time,
      updatedAt: time,
      closedAt: null,
      comments: [],
      isMerged: false,
      isDraft: false,
      head: `branch-${number}`,
      base: 'main',
      headSha: `sha-${number}`,
      headRepo: path,
      mergeState: 'clean',
      runs: [],
      reviews: [],
      threads: [],
      reviewers: [],
      ...item,
    }
    repository.items.push(added)
    return added
  }

  comment(author: string, body: string): TestComment {
    this.#lastComment = Math.max(this.#lastComment + 1, Date.now())
    return { id: this.nextId(), author, body, createdAt: new Date(this.#lastComment).toISOString() }
  }
}
