/** Keeps what was used last, within a number of entries and a number of bytes. */
export class HighlightResultCache<Value> {
  readonly maxEntries: number
  readonly maxBytes: number
  private readonly entries = new Map<string, { value: Value; bytes: number }>()
  private totalBytes = 0

  constructor({ maxEntries, maxBytes }: { maxEntries: number; maxBytes: number }) {
    this.maxEntries = Math.max(1, maxEntries)
    this.maxBytes = Math.max(1, maxBytes)
  }

  get size(): number {
    return this.entries.size
  }

  get bytes(): number {
    return this.totalBytes
  }

  get(key: string): Value | undefined {
    const entry = this.entries.get(key)
    if (!entry) return undefined
    this.entries.delete(key)
    this.entries.set(key, entry)
    return entry.value
  }

  /** An entry that is too large by itself drives out all others and stays. */
  set(key: string, value: Value, bytes: number): void {
    this.remove(key)
    const charge = Math.max(0, bytes)
    for (const oldest of this.entries.keys()) {
      if (this.entries.size < this.maxEntries && this.totalBytes + charge <= this.maxBytes) break
      this.remove(oldest)
    }
    this.entries.set(key, { value, bytes: charge })
    this.totalBytes += charge
  }

  clear(): void {
    this.entries.clear()
    this.totalBytes = 0
  }

  private remove(key: string): void {
    const entry = this.entries.get(key)
    if (!entry) return
    this.entries.delete(key)
    this.totalBytes -= entry.bytes
  }
}
