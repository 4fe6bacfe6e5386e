const groupSize = 32
const groupName = 'data-md-group'
const endName = 'data-md-end'

/**
 * The elements of a text's blocks, in their order. Whenever a text grows the browser goes through all of it, so all but the first
 * blocks are in groups: markdown.css lets it skip the full ones while they are out of sight. A finished text has the same groups:
 * where somebody reads is remembered by the order of the elements, and found again when the text is drawn anew.
 */
export class BlockList {
  private blocks: Element[] = []
  private end: Element | undefined

  constructor(private readonly content: Element) {
    this.readAgain()
  }

  /** After others have put blocks there. */
  readAgain(): void {
    this.blocks = [...this.content.querySelectorAll('[data-md-block]')]
  }

  get length(): number {
    return this.blocks.length
  }

  at(index: number): Element | undefined {
    return this.blocks[index]
  }

  append(blocks: readonly Element[]): void {
    for (const block of blocks) {
      this.findRoom().append(block)
      this.blocks.push(block)
    }
  }

  /** Before the one that is at `index` now. That and all others stay where they are: one that is moved loses what is selected in it. */
  insert(index: number, blocks: readonly Element[]): void {
    const next = this.blocks[index]!
    next.before(...blocks)
    this.blocks.splice(index, 0, ...blocks)
    if (isGroup(next.parentElement)) next.parentElement.setAttribute(groupName, '')
  }

  /** Answers the blocks that were taken out. */
  remove(from: number, to = this.length): Element[] {
    const removed = this.blocks.splice(from, Math.max(0, to - from))
    for (const block of removed) {
      const parent = block.parentElement
      block.remove()
      if (!isGroup(parent)) continue
      if (parent.hasChildNodes()) parent.setAttribute(groupName, '')
      else parent.remove()
    }
    return removed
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

  private findRoom(): Element {
    const { content } = this
    const last = content.lastElementChild
    if (isGroup(last) && last.childElementCount < groupSize) return last
    if (!isGroup(last) && content.childElementCount < groupSize) return content
    const group = content.appendChild(document.createElement('div'))
    group.setAttribute(groupName, '')
    return group
  }
}

function isGroup(element: Element | null | undefined): element is HTMLDivElement {
  return element?.hasAttribute(groupName) ?? false
}
