import { useState } from 'react'

type Item = { id: string }

/**
 * For lists that show only while somebody chooses: compares two items by their places when the list opened, so that none takes the
 * place of another one under the pointer. What is new comes last.
 */
export function useOpeningOrder(listItems: () => readonly Item[]): (one: Item, other: Item) => number {
  const [compare] = useState(() => {
    const places = new Map(listItems().map(({ id }, place) => [id, place]))
    const placeOf = ({ id }: Item) => places.get(id) ?? places.size
    return (one: Item, other: Item) => placeOf(one) - placeOf(other)
  })
  return compare
}
