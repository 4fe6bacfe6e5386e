/*
 * Draws a mention in the editor as a small element with an icon and a label, from a chip that was
 * worked out beforehand. The matching icon sprite is ensured first, as the icon only refers to a
 * symbol by its href.
 */
import { WidgetType } from '@codemirror/view'
import { ensureFileIconSprite } from '../../../ui/icons/file-icon-sprite'
import { ensureIconSprite } from '../../../ui/icons/icon-sprite'
import type { MentionChip } from './mention-chips'

const svgNamespace = 'http://www.w3.org/2000/svg'

export class MentionChipWidget extends WidgetType {
  constructor(private readonly chip: MentionChip) {
    super()
  }

  override eq({ chip }: MentionChipWidget): boolean {
    return chip.label === this.chip.label && chip.title === this.chip.title && chip.iconHref === this.chip.iconHref
  }

  /** A click places the caret, as it does in text. */
  override ignoreEvent(): boolean {
    return false
  }

  toDOM(): HTMLElement {
    const { label, title, iconHref } = this.chip
    if (iconHref.startsWith('#mv-')) ensureIconSprite()
    else ensureFileIconSprite()
    const icon = document.createElementNS(svgNamespace, 'svg')
    icon.setAttribute('aria-hidden', 'true')
    icon.appendChild(document.createElementNS(svgNamespace, 'use')).setAttribute('href', iconHref)
    const element = Object.assign(document.createElement('span'), { className: 'mv-prompt-chip', title, dir: 'ltr' })
    element.append(icon, Object.assign(document.createElement('span'), { textContent: label }))
    return element
  }
}
