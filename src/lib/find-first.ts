/** The place of the first item that passes the test, as all after it do. The length, if none does. */
export function findFirst<Item>(items: ArrayLike<Item>, test: (item: Item) => boolean): number {
  let [first, last] = [0, items.length]
  while (first < last) {
    const middle = (first + last) >> 1
    if (test(items[middle]!)) last = middle
    else first = middle + 1
  }
  return first
}
