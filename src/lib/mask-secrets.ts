// Commands and addresses often carry keys. Lists show them to whoever looks on, so there the secret parts are covered.

const cover = '••••'

/** What names of secrets hold: "DB_PASS" and "dbPw" are some, "passed" is none. */
export const secretWords = 'key|token|secret|passw|passphrase|passcode|pass(?![a-z])|pwd|pw(?![a-z])|auth|credential|bearer|cookie'
const secretName = new RegExp(secretWords, 'i')
/** Letters and digits in a long row, or a UUID: no word that anybody would choose. */
const keyLike = /(?=[a-z]*\d)(?=\d*[a-z])[a-z\d]{16,}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}/gi

/** A command or an address as one line. */
export function maskSecrets(words: readonly string[]): string {
  return words
    .map((word, index) => {
      const before = words[index - 1] ?? ''
      return /^-+[^=]*$/.test(before) && secretName.test(before) && !word.startsWith('-') ? cover : maskWord(word)
    })
    .join(' ')
}

function maskWord(word: string): string {
  return (
    word
      .replace(/(:\/\/[^/\s:@]*):[^/\s@]+@/g, `$1:${cover}@`)
      // Parameters, options, variables and headers.
      .replace(/([\w.-]+)(=|:\s+)([^&\s]+.*?)(?=&|$)/g, (pair, name: string, sign: string) =>
        secretName.test(name) ? name + sign + cover : pair,
      )
      .replace(keyLike, cover)
  )
}
