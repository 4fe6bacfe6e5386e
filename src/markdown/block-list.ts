const groupSize = 32
const groupName = 'data-md-group'
const endName = 'data-md-end'

/**
 * The elements of a text's blocks, in their order. Whenever a text grows the browser goes through all of it, so one that is
 * being written keeps all but its first blocks in groups: markdown.css lets it skip the full ones while they are out of sight.
 */
export class BlockList {
  private end: Element | undefined

  constructor(private readonly content: Element) {}

  get length(): number {
    const { childElementCount: count, lastElementChild: last } = this.content
    return isGroup(last) ? groupSize * (count - groupSize) + last.childElementCount : count
  }

  at(index: number): Element | undefined {
    const { children } = this.content
    if (index < groupSize || !isGroup(children[groupSize])) return children[index]
    return children[groupSize + Math.floor(index / groupSize) - 1]?.children[index % groupSize]
  }

  append(blocks: readonly Element[], isGrowing: boolean): void {
    for (const block of blocks) this.findRoom(isGrowing).append(block)
  }

  /** Answers the blocks that were taken out. */
  cutAt(length: number): Element[] {
    const surplus = Array.from({ length: Math.max(0, this.length - length) }, (_, index) => this.at(length + index)!)
    for (const block of surplus) {
      const parent = block.parentElement
      block.remove()
      if (!isGroup(parent)) continue
      if (parent.hasChildNodes()) parent.setAttribute(groupName, '')
      else parent.remove()
    }
    return surplus
  }

  /**
   * Lets the browser skip all groups but the last two, which are still in sight as a rule. Call it before anything is changed,
   * while their heights are known. One that is not laid out has none, and is not skipped.
   */
  measureGroups(): void {
    const unmeasured: [HTMLElement, string][] = []
    let group = this.content.lastElementChild?.previousElementSibling?.previousElementSibling
    for (; isGroup(group) && !group.getAttribute(groupName); group = group.previousElementSibling) {
      unmeasured.push([group, getComputedStyle(group).height])
    }
    for (const [element, height] of unmeasured.filter(([, measured]) => measured.endsWith('px'))) {
      element.style.containIntrinsicBlockSize = `auto ${height}`
      element.setAttribute(groupName, 'measured')
    }
  }

  /** For the style sheet, which could find the last block by itself only by styling a whole group anew. */
  markEnd(isGrowing: boolean): void {
    const end = isGrowing ? this.at(this.length - 1) : undefined
    if (end === this.end) return
    this.end?.removeAttribute(endName)
    end?.setAttribute(endName, '')
    this.end = end
  }

  private findRoom(isGrowing: boolean): Element {
    const { content } = this
    const last = content.lastElementChild
    if (isGroup(last) && last.childElementCount < groupSize) return last
    if (!isGroup(last) && (!isGrowing || content.childElementCount !== groupSize)) return content
    const group = content.appendChild(document.createElement('div'))
    group.setAttribute(groupName, '')
    return group
  }
}

function isGroup(element: Element | null | undefined): element is HTMLDivElement {
  return element?.hasAttribute(groupName) ?? false
}
