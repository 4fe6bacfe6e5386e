import type { SettingsRecord } from '../../contract/settings'

/** Stands for a load, a synchronisation or a save while its answer is awaited. */
export type JournalOperation = { revision: number }

/**
 * Remembers what the user changed while an answer of the server was on its way: that answer can't know of it yet, and
 * would undo the change. Every answer is reconciled with the changes made after its request began.
 */
class SettingsMutationJournal {
  #revision = 0
  #mutations: { revision: number; changes: SettingsRecord }[] = []
  readonly #operations = new Set<JournalOperation>()

  /** Answers the revision that this change made. */
  record(changes: SettingsRecord): number {
    this.#revision += 1
    if (this.#operations.size === 0) return this.#revision
    const newest = this.#mutations.at(-1)
    const isNewestShared = newest && [...this.#operations].every((operation) => operation.revision < newest.revision)
    if (isNewestShared) this.#mutations.pop()
    this.#mutations.push({ revision: this.#revision, changes: isNewestShared ? { ...newest.changes, ...changes } : changes })
    return this.#revision
  }

  /** `revision`: the newest change that the request holds. Left out: it begins now. */
  begin(revision = this.#revision): JournalOperation {
    const operation = { revision }
    this.#operations.add(operation)
    return operation
  }

  reconcile(record: SettingsRecord, operation: JournalOperation): SettingsRecord {
    const newer = this.#mutations.filter((mutation) => mutation.revision > operation.revision)
    return Object.assign({}, record, ...newer.map((mutation) => mutation.changes)) as SettingsRecord
  }

  finish(operation: JournalOperation): void {
    if (!this.#operations.delete(operation)) return
    const oldest = Math.min(...[...this.#operations].map(({ revision }) => revision))
    this.#mutations = this.#mutations.filter((mutation) => mutation.revision > oldest)
  }

  reset(): void {
    this.#mutations = []
    this.#operations.clear()
  }
}

export const settingsJournal = new SettingsMutationJournal()
