/** Where a tab has been, for browsers that don't tell what happens in a frame. */
export type VisitedList = { readonly addresses: readonly string[]; readonly index: number }

export function createVisitedList(address: string): VisitedList {
  return address ? { addresses: [address], index: 0 } : { addresses: [], index: -1 }
}

export function visit({ addresses, index }: VisitedList, address: string): VisitedList {
  const before = addresses.slice(0, index + 1)
  const kept = before.at(-1) === address ? before : [...before, address]
  return { addresses: kept, index: kept.length - 1 }
}

/** The same list where there is nothing to go to. */
export function step(list: VisitedList, by: 1 | -1): VisitedList {
  const index = list.index + by
  return list.addresses[index] === undefined ? list : { ...list, index }
}
