// What never goes to a model.

const secretNames = [
  /^\.env/i,
  /\.env$/i,
  /\.(pem|key|p12|pfx|p8|jks|keystore|kdbx|ppk|asc|gpg|tfvars|tfstate)(\.(bak|old|orig|txt|backup))?$/i,
  /^id_(rsa|dsa|ecdsa|ed25519)/i,
  /^\.?(npmrc|yarnrc|netrc|_netrc|pypirc|pgpass|htpasswd|git-credentials|dockercfg|vault[-_]?pass(word)?)/i,
  // Not the code that deals with them.
  /^(credentials?|secrets?|service[-_]account)([-_.][\w.-]+)?\.(json|ya?ml|toml|ini|txt|xml|properties|conf|cfg)$/i,
  /^(credentials?|secrets?)$/i,
]

const secretFolders = /(^|\/)\.(ssh|aws|gnupg|kube|docker)\//i

const secretTexts =
  /-----BEGIN [A-Z ]*PRIVATE KEY|\b(ghp|gho|ghs|github_pat|glpat|xox[abpr])[-_]\w{16,}|\bAKIA[0-9A-Z]{16}\b|\bsk-[\w-]{20,}/

/** Whether a file's name says that it holds keys or passwords. */
export function isSecretPath(path: string): boolean {
  return secretFolders.test(path) || secretNames.some((name) => name.test(path.split('/').at(-1)!))
}

/** Tokens and keys also stand in files whose names say nothing. */
export function holdsSecret(text: string): boolean {
  return secretTexts.test(text)
}
