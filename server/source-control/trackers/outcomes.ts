import { HttpFailure } from '../../http/failure'

export function headMoved(): HttpFailure {
  return new HttpFailure(409, 'There are new commits. Look at them first.', { code: 'HEAD_MOVED' })
}

export function diffTooLarge(host: string): HttpFailure {
  return new HttpFailure(422, `${host} gives no diff of a change as large as this.`, { code: 'DIFF_TOO_LARGE' })
}

export function unknownHere(host: string): HttpFailure {
  return new HttpFailure(400, `${host} has nothing like this.`, { code: 'REFUSED' })
}

/** Hosts write the ends of lines in their own way, and leave out blanks at the end. */
export function isSameText(one: string | null | undefined, other: string): boolean {
  const plain = (text: string) => text.replace(/\r\n?/g, '\n').trim()
  return plain(one ?? '') === plain(other)
}
