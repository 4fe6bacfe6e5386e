type Props = Record<string, unknown>

/**
 * One set of properties out of two. Handlers of both run, the primary's first; class names of both apply, and so do
 * styles, where the secondary's win. Anything else is the primary's.
 */
export function mergeProps(primary: Props, secondary: Props): Props {
  const merged: Props = { ...secondary }
  for (const [key, value] of Object.entries(primary)) merged[key] = mergeProp(key, value, secondary[key])
  return merged
}

function mergeProp(key: string, primary: unknown, secondary: unknown): unknown {
  if (/^on[A-Z]/.test(key) && typeof primary === 'function' && typeof secondary === 'function') {
    return (...args: unknown[]) => {
      primary(...args)
      secondary(...args)
    }
  }
  if (key === 'className' && typeof primary === 'string' && typeof secondary === 'string') return `${primary} ${secondary}`
  if (key === 'style' && isObject(primary) && isObject(secondary)) return { ...primary, ...secondary }
  return primary
}

function isObject(value: unknown): value is object {
  return typeof value === 'object' && value !== null
}
