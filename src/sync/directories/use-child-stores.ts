import { useCallback, useMemo, useSyncExternalStore } from 'react'
import type { ChildStoreRegistry } from './child-store-registry'
import { useSyncContext } from '../sync-context'

/**
 * A value made of what all folders' stores hold. The view wakes when `equals` tells the value apart from the one before;
 * `subscribe` narrows which changes are looked at.
 */
export function useChildStoresSelector<Value>(
  selector: (stores: ChildStoreRegistry['children']) => Value,
  equals: (one: Value, other: Value) => boolean = Object.is,
  subscribe?: (registry: ChildStoreRegistry, listener: () => void) => () => void,
): Value {
  const { childStores } = useSyncContext()
  const read = useMemo(() => {
    let isCurrent = false
    let value: Value
    return {
      changed: () => {
        isCurrent = false
      },
      get: () => {
        if (isCurrent) return value
        const next = selector(childStores.children)
        if (value === undefined || !equals(value, next)) value = next
        isCurrent = true
        return value
      },
    }
  }, [childStores, selector, equals])
  const follow = useCallback((wake: () => void) => {
    const listener = () => {
      read.changed()
      wake()
    }
    // Something may have changed between the first reading and now.
    read.changed()
    return subscribe ? subscribe(childStores, listener) : childStores.subscribeAll(listener)
  }, [childStores, read, subscribe])
  return useSyncExternalStore(follow, read.get)
}
