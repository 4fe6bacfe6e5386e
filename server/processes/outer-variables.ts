import { delimiter } from 'node:path'

/**
 * The environment in which somebody started this server. Its own variables hold secrets, and its port is taken; what "npm start"
 * adds would give people the tools of this program in place of theirs.
 */
export function outerVariables(): NodeJS.ProcessEnv {
  const isByNpm = process.env.npm_lifecycle_event !== undefined
  const own = isByNpm
    ? /^(MORVALEN_.*|OPENCODE_URL|PORT|HOST|NODE_ENV|INIT_CWD|NODE|COLOR|npm_.*)$/i
    : /^(MORVALEN_.*|OPENCODE_URL|PORT|HOST)$/
  const outer = Object.fromEntries(Object.entries(process.env).filter(([name]) => !own.test(name)))
  const path = outer.PATH?.split(delimiter)
  // The folders of npm's own programs stand in front of the user's.
  const first = path?.findIndex((folder) => !/[\\/]node_modules[\\/](\.bin|.*node-gyp-bin)$/.test(folder)) ?? -1
  return isByNpm && path && first > 0 ? { ...outer, PATH: path.slice(first).join(delimiter) } : outer
}
