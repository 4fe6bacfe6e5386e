import { HttpFailure } from '../../http/failure'

/** OpenCode can't read this file either: whatever it says, prohibitions too, doesn't count. */
export class DamagedFile extends HttpFailure {
  /** `reason`: the same where the path is shown already. */
  constructor(
    readonly path: string,
    message: string,
    readonly reason: string,
    readonly line?: number,
  ) {
    super(409, `${message} Correct the file first.`, { code: line ? 'file-faulty' : 'file-unreadable', path, line })
  }
}
