/** Lets callers who want the same thing at the same time wait for one request. Nothing is kept once it has ended. */
export class SharedRequests<Answer> {
  private running = new Map<string, Promise<Answer>>()

  get(key: string): Promise<Answer> | undefined {
    return this.running.get(key)
  }

  /** Joins the running request of this key, or starts one. */
  share(key: string, start: () => Promise<Answer>): Promise<Answer> {
    const found = this.running.get(key)
    if (found) return found
    const request = start().finally(() => {
      if (this.running.get(key) === request) this.running.delete(key)
    })
    this.running.set(key, request)
    return request
  }

  /** The next caller starts a new request; who waits for a running one still gets its answer. */
  forget(key: string): void {
    this.running.delete(key)
  }

  clear(): void {
    this.running.clear()
  }
}
