// What a report for strangers must not hold: keys, and where people and their machines are found. Folders keep their names, but for
// the one that names the person.

import { secretWords } from './mask-secrets'

const cover = '••••'

const secretName = String.raw`[\w.-]*(?:${secretWords})[\w.-]*`
/** "keys=" lists the names of fields. */
const harmless = /^(true|false|null|undefined|yes|no|none|unknown|\d{1,4})$/i

const endings =
  'com|net|org|io|dev|app|cloud|ai|co|me|xyz|site|tech|gov|edu|internal|local|localdomain|lan|home|corp|intranet|private|' +
  'example|invalid|test|eu|de|fr|uk|nl|ch|es|se|dk|fi|jp|cn|kr|br|au|ca|us|ru|ua|it|cz|at|be|pt|gr|hu|ro|sk|si|hr|bg|lt|lv|ee|ie|tr|mx|cl|za|nz|no|il'

// Error messages may hold whole files: no rule may look through the rest of a long word from each of its letters.
type Rule = [pattern: RegExp, shown: string | ((match: string, ...groups: string[]) => string)]

const rules: readonly Rule[] = [
  [/-----BEGIN [^-]+-----[\s\S]*?(?:-----END [^-]+-----|$)/g, cover],
  [/\b([a-z][a-z\d+.-]{0,30}):\/\/([^\s"'`<>()]+)/gi, (_match, scheme = '', rest = '') => `${scheme}://${coverAddress(scheme, rest)}`],
  // These headers hold several values in a row.
  [/\b((?:(?:proxy-)?authorization|(?:set-)?cookie)\\*["']?\s*[:=]\s*)(?:\\*"[^"\n]*"|'[^'\n]*'|[^"'\n]+)/gi, `$1${cover}`],
  [
    new RegExp(
      String.raw`(?<![\w.-])(${secretName})(\\*["']?\s*[=:]\s*)("(?:\\.|[^"\\\n])*"|\\*"[^"\n]*"|\\*'[^'\n]*'|(?:(?:Bearer|Basic|Digest) )?[^\s,;&)}\]]+)`,
      'gi',
    ),
    (match, name = '', sign = '', value = '') => (name === 'keys' || harmless.test(value) ? match : name + sign + cover),
  ],
  // "Incorrect API key provided: abc", "the password is abc1"
  [/\b((?:key|token|secret|password|passphrase|credentials)(?:(?: [a-z]+){1,2}: ?| is (?=\S*\d)))[^\s,;]+/gi, `$1${cover}`],
  // "password hunter2". Numbers behind these words count something.
  [/\b((?:secret|password|passphrase|(?<!unexpected )token) )(?!\d{1,6}(?!\w))(?=[^\s,;]*\d)[^\s,;]+/gi, `$1${cover}`],
  // "mysql -phunter2", but no port.
  [/((?:^|\s)-p\s*)(?!\d[\d:.]*(?:\s|$))(?=\S*\d)\S+/g, `$1${cover}`],
  [/\b((?:(?:mysql|mariadb)[\w-]{0,20}(?: [^\n]{0,200}?)? -p|sshpass -p ?))[^\s•]\S*/g, `$1${cover}`],
  [/\b((?:key|secret|password|passphrase|(?<!unexpected )token) )(["'])[^"'\n]{4,}\2/gi, `$1${cover}`],
  [/(\s(?:-u|--user)[\s=]+["']?[^\s:"']+):[^\s"']+/g, `$1:${cover}`],
  [/\b([Bb]earer|Basic|Digest) (?!auth)[^\s,;"'•]+/g, `$1 ${cover}`],
  [new RegExp(String.raw`(?<=\s|^)(--?${secretName})\s+(?!-)\S+`, 'gim'), `$1 ${cover}`],
  [
    /\b(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|EHOSTUNREACH) (\S+)/g,
    (_match, code = '', host = '') => {
      return `${code} ${isOwnHost(host) ? host : cover}`
    },
  ],
  // As git, curl and ssh name a host.
  [
    /\b(resolve (?:host(?:name)?|proxy):? |(?:target host name|authenticity of host|permanently added) '|(?:connect(?:ion)? to|closed by|reset by|negotiate with) (?=\S+ (?:port|closed|timed)\b)|timeout, server |host key (?:is known )?for |connect to (?:host |(?=\S+\.\w)))([^\s:,;'"]+)/gi,
    (_match, words = '', host = '') => {
      return words + (isOwnHost(host) ? host : cover)
    },
  ],
  // What Node.js says of a certificate.
  [/\b(Host: ?|DNS:)([^\s,;'"]+)/g, (_match, words = '', host = '') => words + (isOwnHost(host.replace(/\.$/, '')) ? host : cover)],
  // Packages name their version so: "react@19", "opencode@latest".
  [/(?<![\w/.+-])[\w.+-]+@(?!\d|(?:latest|next|beta|canary|https?)\b)[\w-]+(?:\.[\w-]+)*/g, cover],
  // Versions of browsers look alike, but stand behind a slash.
  [/(?<![\w./])\d{1,3}(?:\.\d{1,3}){3}(?![\w.]*\.\d)/g, (address) => (isOwnHost(address) ? address : cover)],
  [/(?<![\w:])(?:[\da-f]{2}:){5}[\da-f]{2}(?![\w:])/gi, cover],
  [
    /(?<![\w:])(?:[\da-f]{1,4}:){1,7}(?::[\da-f]{1,4}){0,6}:?[\da-f]{0,4}(?![\w:])/gi,
    (address) => {
      const isAddress = address.includes('::') || address.split(':').length === 8
      return isAddress ? cover : address
    },
  ],
  [new RegExp(String.raw`(?<![\w./@\\-])(?:(?:[a-z\d-]+\.)+(?:${endings})|(?:[a-z\d-]+\.){2,}(?:pl|in|info))(?![\w(-]|\.\w)`, 'gi'), cover],
  [/\b(?:sk|pk|rk|gh[a-z]|github_pat|glpat|xox[a-z]|npm|hf|lin_api|AIza|AKIA|ASIA)[-_]?[\w-]{12,}|\beyJ[\w-]+(?:\.[\w-]+)+/g, cover],
  // No word that anybody would choose.
  [/(?<![\w-])(?=[\w-]*[A-Z])(?=[\w-]*[a-z])(?=[\w-]*\d)[\w-]{20,}/g, cover],
  [/(?<![a-z\d])(?:(?=[a-z]*\d)(?=\d*[a-z])[a-z\d]{16,}|[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12})/gi, cover],
  // Names of people may hold a blank, and paths in addresses are encoded.
  [/(?:\/home|\/Users|\b[a-z]:[\\/]+Users)[\\/]+[^\\/\s:"']+(?: [^\\/\s:"']+(?=[\\/]))?|%2F(?:home|Users)%2F[^%&\s"']+/gi, '~'],
]

/** `known`: further texts that must not show, such as the token of this window. */
export function coverPrivate(text: string, known: readonly string[] = []): string {
  const withoutKnown = known.filter(({ length }) => length >= 4).reduce((shown, secret) => shown.replaceAll(secret, cover), text)
  return rules.reduce((shown, [pattern, replacement]) => shown.replace(pattern, replacement as string), withoutKnown)
}

function isOwnHost(host: string): boolean {
  return /^(localhost|127\.\d+\.\d+\.\d+|0\.0\.0\.0|\[?::1?\]?)(:\d+)?$/i.test(host)
}

/** What comes after "://". Files have no host. */
function coverAddress(scheme: string, rest: string): string {
  if (scheme.toLowerCase() === 'file') return rest
  const [place = ''] = rest.split(/[?#]/)
  const [authority = '', ...path] = place.split('/')
  const host = authority.slice(authority.lastIndexOf('@') + 1)
  const isShown = isOwnHost(host) || scheme === 'morvalen-ui'
  const words = path.map((part) => (/^(v\d+|[a-z][a-z._-]{0,23}|)$/i.test(part) ? part : cover))
  return [isShown ? host : cover, ...words].join('/')
}
