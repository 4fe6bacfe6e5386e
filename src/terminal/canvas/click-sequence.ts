const longestPause = 500
const longestWay = 5

/** Counts clicks that follow each other quickly in one place. */
export class ClickSequence {
  private count = 0
  private last = { x: 0, y: 0, at: -Infinity }

  add({ clientX: x, clientY: y, timeStamp: at }: PointerEvent): number {
    const { last } = this
    const isNext = at - last.at < longestPause && Math.hypot(x - last.x, y - last.y) < longestWay
    this.count = isNext ? this.count + 1 : 1
    this.last = { x, y, at }
    return this.count
  }
}
