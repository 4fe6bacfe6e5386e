/*
 * Joins two refs into one callback ref, so that a component and its caller can both hold the same
 * element.
 */
import { useCallback, type Ref } from 'react'

/** One reference that keeps two others up to date. */
export function useSharedRef<Node>(first: Ref<Node> | undefined, second: Ref<Node> | undefined) {
  // Stays the same function while both refs do; React would otherwise detach and attach again on
  // every render.
  return useCallback(
    (node: Node | null) => {
      const detach = [attach(first, node), attach(second, node)]
      return () => detach.forEach((end) => end())
    },
    [first, second],
  )
}

function attach<Node>(ref: Ref<Node> | undefined, node: Node | null): () => void {
  if (typeof ref === 'function') {
    // A function ref may answer its own cleanup; one that doesn't is called with null instead.
    const cleanUp = ref(node)
    return typeof cleanUp === 'function' ? cleanUp : () => void ref(null)
  }
  if (ref) ref.current = node
  return () => {
    if (ref) ref.current = null
  }
}
