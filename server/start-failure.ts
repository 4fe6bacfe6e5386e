/** Why the server cannot start, in one plain sentence for the person at the terminal. */
export class StartFailure extends Error {
  constructor(message: string) {
    super(message)
    this.name = 'StartFailure'
  }
}
